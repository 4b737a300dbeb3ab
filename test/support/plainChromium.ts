import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { findChromium } from '../../platform/engine/executable.ts'
import { connectTo, findTarget, freePort } from './browser.ts'
import { keepTrying, within } from './wait.ts'

export interface PlainChromium {
  /** In a new tab. */
  open(address: string): Promise<unknown>
  close(): Promise<void>
}

/** Chromium with nothing of ours in it: the judge of how a page should behave. */
export async function startPlainChromium(): Promise<PlainChromium> {
  const folder = mkdtempSync(join(tmpdir(), 'corvella-plain-'))
  const port = await freePort()
  const switches = [
    `--user-data-dir=${folder}`,
    `--remote-debugging-port=${port}`,
    '--no-first-run',
    '--start-maximized',
    '--disable-background-networking',
    '--password-store=basic',
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
  ]
  const child = spawn(findChromium() ?? 'chromium', [...switches, 'about:blank'], { stdio: 'ignore' })
  const exit = once(child, 'exit')
  const first = await keepTrying('a window of Chromium', () =>
    findTarget(port, ({ type }) => type === 'page'),
  )
  return {
    open: address => fetch(`http://127.0.0.1:${port}/json/new?${address}`, { method: 'PUT' }),
    async close() {
      const page = await connectTo(first)
      // After a signal its helpers would go on writing into the folder.
      await page.command('Browser.close', {}).catch(() => {})
      await within('the end of Chromium', exit)
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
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
