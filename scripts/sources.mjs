import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { root } from './process.mjs'

const NOT_OURS = new Set(['node_modules', 'dist', 'test-results'])

/** Every file of the project's own, as a path from its folder, with "/" on every system. */
export function sources(folder = '') {
  return readdirSync(join(root, folder), { withFileTypes: true }).flatMap(entry => {
    if (NOT_OURS.has(entry.name) || entry.name.startsWith('.')) return []
    const path = folder + entry.name
    return entry.isDirectory() ? sources(`${path}/`) : [path]
  })
}
