import { displayPrograms, useVirtualDisplay } from './display.mjs'
import { fetchRealExtensions, installPackages, prepare } from './prepare.mjs'
import { giveUp, run } from './process.mjs'
import { sources } from './sources.mjs'
import { tidyUpAtExit } from './tidy.mjs'

const isLinux = process.platform === 'linux'
const benchmarks = sources().flatMap(path => path.match(/^bench\/([^/]+)(?<!\.test)\.ts$/)?.[1] ?? [])
const named = process.argv.slice(2)
const unknown = named.find(name => !benchmarks.includes(name))
if (unknown) giveUp(`There is no benchmark ${unknown}. There are: ${benchmarks.join(', ')}.`)

await prepare(['chromium', ...(isLinux ? [...displayPrograms, 'xdotool'] : [])])
// Benchmarks borrow the tests' stand-ins and clients.
await installPackages('test')
await fetchRealExtensions()
tidyUpAtExit()
if (isLinux) await useVirtualDisplay()

for (const name of named.length > 0 ? named : benchmarks) {
  console.log(`\n${name}`)
  const succeeded = await run(process.execPath, ['--import', 'tsx', `bench/${name}.ts`], { minutes: 10 })
  if (!succeeded) process.exitCode = 1
}
