import { join } from 'node:path'
import { swallow } from '../../platform/debug.ts'
import { platform } from '../../platform/index.ts'
import {
  createResourceLoader,
  type Resource,
  type ResourceLimits,
  type ResourceLoader,
} from '../../platform/services/resourceLoader.ts'
import { userDataPath } from './program.ts'

let load: ResourceLoader | undefined

/** Asks a server for the browser itself, in no tab's name. Gives any status; fails with a `LoadError`. */
export const requestResource: ResourceLoader = (url, options) => {
  load ??= createResourceLoader(platform.engine, join(userDataPath, 'engine', 'loader'))
  return load(url, options)
}

/** For what the browser can do without: a cached copy will do, and every failure gives nothing. */
export async function loadResource(url: string, limits: ResourceLimits): Promise<Resource | undefined> {
  const resource = await requestResource(url, { ...limits, cache: 'force-cache' }).catch(swallow)
  return resource && resource.status >= 200 && resource.status < 300 ? resource : undefined
}
