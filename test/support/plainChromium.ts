import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { findChromium } from '../../platform/engine/executable.ts'
import { connectTo, findTarget, freePort } from './browser.ts'
import { keepTrying, within } from './wait.ts'

export interface PlainChromium {
  /** Its developer port. */
  port: number
  /** In its first tab. */
  evaluate<Value>(expression: string): Promise<Value>
  /** In a new tab. */
  open(address: string): Promise<unknown>
  close(): Promise<void>
}

/** The engine as it comes, with one ordinary window: the judge of how a page behaves, and of how fast. */
export async function startChromium(profile: string, url: string, ...more: string[]): Promise<PlainChromium> {
  const port = await freePort()
  const switches = [
    `--user-data-dir=${profile}`,
    `--remote-debugging-port=${port}`,
    '--no-first-run',
    '--no-default-browser-check',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-sync',
    '--start-maximized',
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
  ]
  const ended = once(spawn(findChromium()!, [...switches, ...more, url], { stdio: 'ignore' }), 'exit')
  const page = await connectTo(
    await keepTrying('a page', () => findTarget(port, ({ type }) => type === 'page')),
  )
  return {
    port,
    evaluate: page.evaluate,
    open: address => fetch(`http://127.0.0.1:${port}/json/new?${address}`, { method: 'PUT' }),
    async close() {
      // After a signal its helpers would go on writing into the profile. The answer may be cut off.
      await page.command('Browser.close', {}).catch(() => {})
      await within('the end of Chromium', ended)
    },
  }
}

/** The variables that make the program start its engine with one more switch, and free to use a proxy. */
export function engineWith(folder: string, added: string): NodeJS.ProcessEnv {
  const file = join(folder, 'chromium')
  const script = `#!/bin/sh
    for word; do shift; [ "$word" = --no-proxy-server ] || set -- "$@" "$word"; done
    exec '${findChromium()}' "$@" '${added}'`
  writeFileSync(file, script, { mode: 0o755 })
  return { CORVELLA_CHROMIUM: file }
}
