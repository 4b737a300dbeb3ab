import { installPackages } from './prepare.mjs'

await installPackages()
