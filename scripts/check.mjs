import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { circles } from './circles.mjs'
import { root, run } from './process.mjs'
import { sources } from './sources.mjs'

const node = (...args) => run(process.execPath, args, { minutes: 5 })

function featuresStandInOrder() {
  const files = sources().filter(path => /(?<!\.test)\.ts$/.test(path))
  const found = circles(files.map(path => [path, readFileSync(join(root, path), 'utf8')]))
  if (found.length > 0) console.error(`Features need each other in a circle:\n  ${found.join('\n  ')}`)
  return found.length === 0
}

const results = await Promise.all([
  featuresStandInOrder(),
  node('node_modules/@biomejs/biome/bin/biome', 'check', '--error-on-warnings', '.'),
  node('node_modules/typescript/bin/tsc'),
])
process.exitCode = results.every(Boolean) ? 0 : 1
