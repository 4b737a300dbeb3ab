import { run } from './process.mjs'

const node = (...args) => run(process.execPath, args, { minutes: 5 })

const results = await Promise.all([
  node('node_modules/@biomejs/biome/bin/biome', 'check', '--error-on-warnings', '.'),
  node('node_modules/typescript/bin/tsc'),
])
process.exitCode = results.every(Boolean) ? 0 : 1
