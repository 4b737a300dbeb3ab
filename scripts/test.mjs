import { mkdtempSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, relative } from 'node:path'
import { displayPrograms } from './display.mjs'
import { installPackages, prepare } from './prepare.mjs'
import { giveUp, root, run } from './process.mjs'
import { sources } from './sources.mjs'
import { tidyUpAtExit } from './tidy.mjs'

const isLinux = process.platform === 'linux'
const testFiles = sources().filter(path => path.endsWith('.test.ts'))

const node = (args, minutes) => run(process.execPath, args, { minutes })
const runner = minutes => [
  ...['--import', 'tsx', '--test', '--test-reporter=spec'],
  // A browser that a failed test left open must not hold up its file.
  '--test-force-exit',
  // The limit of each file.
  `--test-timeout=${minutes * 60_000}`,
]

/** More failures than this are no accident. */
const MOST_REPEATED = 3

const STEPS = {
  check: () => node(['scripts/check.mjs'], 2),
  unit: (files = testFiles.filter(path => !path.startsWith('test/'))) => node([...runner(2), ...files], 3),
  async e2e(files = testFiles.filter(path => path.startsWith('test/'))) {
    const display = isLinux ? ['--import', './scripts/ownDisplay.mjs'] : []
    const record = join(mkdtempSync(join(tmpdir(), 'corvella-failed-')), 'files.txt')
    const reporters = [
      '--test-reporter-destination=stdout',
      '--test-reporter=./scripts/failedFiles.mjs',
      `--test-reporter-destination=${record}`,
    ]
    // Each file runs a browser, which is a dozen busy processes.
    const first = [...display, '--test-concurrency=3', ...runner(4), ...reporters, ...files]
    if (await node(first, 9)) return true

    // Real keys and clicks can come too early for a browser that shares the computer with two others.
    const failedFiles = [...new Set(readFileSync(record, 'utf8').split('\n').filter(Boolean))]
    if (failedFiles.length === 0 || failedFiles.length > MOST_REPEATED) return false
    console.log(
      `\nOnce more, one after the other: ${failedFiles.map(file => relative(root, file)).join(', ')}`,
    )
    return node([...display, '--test-concurrency=1', ...runner(4), ...failedFiles], 4)
  },
}

const [only, ...files] = process.argv.slice(2)
const steps = only ? [only] : Object.keys(STEPS)

if (steps.includes('e2e')) {
  await prepare(['chromium', ...(isLinux ? [...displayPrograms, 'xdotool', 'xprop'] : [])])
} else {
  await installPackages()
}
tidyUpAtExit()

const failed = []
for (const step of steps) {
  const succeeded = await STEPS[step](files.length > 0 ? files : undefined)
  if (!succeeded) failed.push(step)
}
if (failed.length > 0) giveUp(`Failed: ${failed.join(', ')}.`)
