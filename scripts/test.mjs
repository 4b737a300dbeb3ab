import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { displayPrograms } from './display.mjs'
import { closedNetwork, networkPrograms, testEnvironment } from './isolation.mjs'
import { fetchRealExtensions, installPackages, prepare } from './prepare.mjs'
import { giveUp, root, run } from './process.mjs'
import { sources } from './sources.mjs'
import { tidyUpAtExit } from './tidy.mjs'

const keyringPrograms = ['dbus-daemon', 'dbus-send', 'gnome-keyring-daemon']
/** They act as the user, play a program of theirs, or judge what the browser has made. */
const otherPrograms = [
  ...['python3', 'xdotool', 'xprop', 'ps', 'curl', 'xclip', 'zbarimg', 'qrencode'],
  ...['icotool', 'lnkinfo', 'openssl'],
]
const linuxPrograms = [...displayPrograms, ...networkPrograms, ...keyringPrograms, ...otherPrograms]
const testFiles = sources().filter(path => path.endsWith('.test.ts'))
const evidence = join(root, 'test-results', new Date().toISOString().replaceAll(':', '-'))

/** The limit of the whole grows with the files, so that only a file's own can end a test. */
function runFiles(files, { atATime, minutesEach, variables }) {
  const network = closedNetwork()
  if (network.length === 0) {
    console.warn('This computer gives the tests no network of their own: nothing keeps them to loopback.')
  }
  const [command, ...args] = [
    ...network,
    process.execPath,
    ...['--import', 'tsx', '--import', './scripts/eachTestFile.mjs', '--test', '--test-reporter=spec'],
    // A browser that a failed test left open must not hold up its file.
    '--test-force-exit',
    `--test-concurrency=${atATime}`,
    `--test-timeout=${minutesEach * 60_000}`,
    ...files,
  ]
  const minutes = Math.ceil(files.length / atATime) * minutesEach + 1
  return run(command, args, { minutes, env: { ...testEnvironment(), ...variables } })
}

const STEPS = {
  check: () => run(process.execPath, ['scripts/check.mjs'], { minutes: 6 }),
  unit: (files = testFiles.filter(path => !path.startsWith('test/'))) =>
    runFiles(files, { atATime: 6, minutesEach: 3 }),
  // Each file runs a browser, which is a dozen busy processes, and real keys and clicks don't wait for them: with more
  // files side by side, tests begin to fail.
  e2e: (files = testFiles.filter(path => path.startsWith('test/'))) =>
    runFiles(files, { atATime: 2, minutesEach: 6, variables: { CORVELLA_TEST_EVIDENCE: evidence } }),
}

const [only, ...files] = process.argv.slice(2)
const steps = only ? [only] : Object.keys(STEPS)

if (only === 'check') await installPackages()
else await prepare(['chromium', ...(process.platform === 'linux' ? linuxPrograms : [])])
await installPackages('test')
if (steps.includes('e2e')) await fetchRealExtensions()
tidyUpAtExit()

const failed = []
for (const step of steps) {
  const succeeded = await STEPS[step](files.length > 0 ? files : undefined)
  if (!succeeded) failed.push(step)
}
if (existsSync(evidence)) console.error(`The screen and the output of each failed test are in ${evidence}`)
if (failed.length > 0) giveUp(`Failed: ${failed.join(', ')}.`)
