import { mkdirSync, writeFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { afterEach, beforeEach, type TestContext } from 'node:test'
import { readScreen, type Screen, saveScreen, screenshot } from './screen.ts'

/** Node.js tells this since 20.12; its types do not. */
type EndedTest = TestContext & { passed: boolean }

const output: string[] = []
let runningTest: string | undefined
let beforeClosing: Screen | undefined

/** A test that closes its own browser would otherwise leave the picture of an empty screen. */
export async function rememberScreen(): Promise<void> {
  if (runningTest) beforeClosing = await readScreen().catch(() => undefined)
}

/** The program prints through the test's process, whether it runs in it or as its child. */
function recordOutput(): void {
  const write = process.stderr.write.bind(process.stderr) as (...args: unknown[]) => boolean
  process.stderr.write = (text: unknown, ...rest: unknown[]) => {
    output.push(String(text))
    return write(text, ...rest)
  }
}

/** From now on, each test of this file that fails leaves the screen and the program's output under a folder. */
export function keepEvidenceIn(results: string): void {
  const file = process.argv[1] ?? ''
  const fileName = `${basename(dirname(file))}-${basename(file, '.test.ts')}`

  async function leaveEvidence(test: string): Promise<string> {
    const folder = join(results, fileName, test.replace(/\W+/g, '-').slice(0, 80))
    mkdirSync(folder, { recursive: true })
    writeFileSync(join(folder, 'output.txt'), output.join(''))
    await screenshot(join(folder, 'screen.png'))
    if (beforeClosing) await saveScreen(beforeClosing, join(folder, 'before-closing.png'))
    return `The screen and the program's output are in ${folder}`
  }

  recordOutput()
  beforeEach(({ name }) => {
    runningTest = name
    beforeClosing = undefined
    output.push(`--- ${name}\n`)
  })
  afterEach(async context => {
    const test = context as EndedTest
    runningTest = undefined
    if (!test.passed) test.diagnostic(await leaveEvidence(test.name))
  })
  // So the runner ends a file whose time is up.
  process.once('SIGTERM', () => {
    leaveEvidence(runningTest ?? 'between tests').finally(() => process.exit(1))
  })
}
