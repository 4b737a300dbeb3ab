import { displayPrograms } from './display.mjs'
import { installPackages, prepare } from './prepare.mjs'
import { giveUp, run } from './process.mjs'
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

const STEPS = {
  check: () => node(['scripts/check.mjs'], 2),
  unit: (files = testFiles.filter(path => !path.startsWith('test/'))) => node([...runner(2), ...files], 3),
  e2e: (files = testFiles.filter(path => path.startsWith('test/'))) => {
    const display = isLinux ? ['--import', './scripts/ownDisplay.mjs'] : []
    // Each file runs a browser, which is a dozen busy processes.
    return node([...display, '--test-concurrency=3', ...runner(4), ...files], 9)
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
