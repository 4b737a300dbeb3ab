import { join } from 'node:path'
import { platform } from '../../platform/index.ts'
import { createResourceLoader, type ResourceLoader } from '../../platform/services/resourceLoader.ts'
import { userDataPath } from './program.ts'

let load: ResourceLoader | undefined

/** Loads an address for the browser itself, in no tab's name. */
export const loadResource: ResourceLoader = (url, limits) => {
  load ??= createResourceLoader(platform.engine, join(userDataPath, 'engine', 'loader'))
  return load(url, limits)
}
