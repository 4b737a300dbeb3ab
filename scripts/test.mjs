import { existsSync, openSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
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
function runFiles(files, { atATime, minutesEach, variables, report = 'inherit' }) {
  const network = closedNetwork()
  if (network.length === 0) {
    console.warn('This computer gives the tests no network of their own: nothing keeps them to loopback.')
  }
  const [command, ...args] = [
    ...network,
    process.execPath,
    ...['--import', 'tsx', '--import', './scripts/eachTestFile.mjs', 'scripts/runFiles.mjs'],
    ...[atATime, minutesEach].map(String),
    ...files,
  ]
  const minutes = Math.ceil(files.length / atATime) * minutesEach + 1
  const env = { ...testEnvironment(), ...variables }
  return run(command, args, { minutes, env, stdio: ['inherit', report, 'inherit'] })
}

const isEndToEnd = path => path.startsWith('test/')

/** Runs tests beside others, whose report theirs would tear apart. */
function inOnePiece(runTests) {
  const report = join(tmpdir(), 'tests.txt')
  return runTests(openSync(report, 'w')).finally(() => process.stdout.write(readFileSync(report)))
}

const STEPS = {
  check: () => run(process.execPath, ['scripts/check.mjs'], { minutes: 6 }),
  unit: (files = testFiles.filter(path => !isEndToEnd(path)), options) =>
    runFiles(files, { atATime: 6, minutesEach: 3, ...options }),
  // Each file runs a browser, which is a dozen busy processes, and real keys and clicks don't wait for them: with more
  // files side by side, tests begin to fail.
  e2e: (files = testFiles.filter(isEndToEnd)) =>
    runFiles(files, { atATime: 3, minutesEach: 6, variables: { CORVELLA_TEST_EVIDENCE: evidence } }),
  async tests() {
    const runs = [
      // They start no browser, and have time until the others are done.
      inOnePiece(report => STEPS.unit(undefined, { atATime: 2, report })),
      STEPS.e2e(),
    ]
    return (await Promise.all(runs)).every(Boolean)
  },
}

const [only, ...files] = process.argv.slice(2)
const steps = only ? [only] : ['check', 'tests']

await Promise.all([installPackages(), installPackages('test')])
if (only !== 'check') await prepare(['chromium', ...(process.platform === 'linux' ? linuxPrograms : [])])
if (only !== 'check' && only !== 'unit') await fetchRealExtensions()
tidyUpAtExit()

const failed = []
for (const step of steps) {
  const succeeded = await STEPS[step](files.length > 0 ? files : undefined)
  if (!succeeded) failed.push(step)
}
if (existsSync(evidence)) console.error(`The screen and the output of each failed test are in ${evidence}`)
if (failed.length > 0) giveUp(`Failed: ${failed.join(', ')}.`)
