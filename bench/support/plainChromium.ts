import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { findChromium } from '../../platform/engine/executable.ts'
import { connectTo, findTarget, freePort, keepTrying } from '../../test/support/browser.ts'

export interface PlainChromium {
  evaluate<Value>(expression: string): Promise<Value>
  /** Where tools such as Playwright reach it. */
  port: number
  close(): Promise<void>
}

/** The engine as it comes, with one ordinary window, to measure ourselves against in the same run. */
export async function startChromium(profile: string, url: string): Promise<PlainChromium> {
  const port = await freePort()
  const chromium = spawn(
    findChromium()!,
    [
      `--user-data-dir=${profile}`,
      `--remote-debugging-port=${port}`,
      '--no-first-run',
      '--no-default-browser-check',
      '--disable-background-networking',
      '--disable-component-update',
      '--disable-sync',
      '--start-maximized',
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
      url,
    ],
    { stdio: 'ignore' },
  )
  const ended = once(chromium, 'exit')
  const page = await connectTo(
    await keepTrying('a page', () => findTarget(port, ({ type }) => type === 'page')),
  )
  return {
    evaluate: page.evaluate,
    port,
    async close() {
      page.close()
      chromium.kill()
      await ended
    },
  }
}
