import { spawn } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { giveUp, root } from './process.mjs'

const ANY_HOST = Buffer.from([0xff, 0xff])

/** Without a secret in the display's authority file, every user of this computer could watch it and type. */
function authorityFile() {
  const field = value => {
    const length = Buffer.alloc(2)
    length.writeUInt16BE(value.length)
    return [length, Buffer.from(value)]
  }
  const fields = ['', '', 'MIT-MAGIC-COOKIE-1', randomBytes(16)].flatMap(field)
  return Buffer.concat([ANY_HOST, ...fields])
}

async function firstOutput(stream, program) {
  const { value } = await stream[Symbol.asyncIterator]().next()
  return value ?? giveUp(`The virtual display needs ${program}, and it did not start.`)
}

/** The programs that a virtual display is made of. */
export const displayPrograms = ['openbox', 'Xvfb']

/** Runs the display for as long as its input, a pipe from this process, stays open: even a kill ends both. */
const KEEP_DISPLAY = 'Xvfb "$@" & exec 3>&-; read -r _; kill $!; rm -r "$0"'

/** Starts a virtual display with a window manager for everything that this process starts from now on. */
export async function useVirtualDisplay() {
  const folder = mkdtempSync(join(tmpdir(), 'corvella-display-'))
  const authority = join(folder, 'authority')
  writeFileSync(authority, authorityFile(), { mode: 0o600 })

  // Detached, because Ctrl+C must leave the display to a browser that still has to close.
  // Without -r a busy computer repeats keys that are down for a moment too long.
  const settings = ['-displayfd', '3', '-auth', authority, '-r', '-screen', '0', '1920x1080x24']
  const keeper = spawn('sh', ['-c', KEEP_DISPLAY, folder, ...settings], {
    stdio: ['pipe', 'ignore', 'ignore', 'pipe'],
    detached: true,
  })
  const number = await firstOutput(keeper.stdio[3], 'Xvfb')
  process.env.DISPLAY = `:${String(number).trim()}`
  process.env.XAUTHORITY = authority

  const settingsFile = join(root, 'scripts/openbox.xml')
  const manager = spawn('openbox', ['--config-file', settingsFile, '--startup', 'echo ready'], {
    stdio: ['ignore', 'pipe', 'ignore'],
    detached: true,
  })
  await firstOutput(manager.stdout, 'openbox')
  for (const handle of [keeper, ...keeper.stdio, manager, manager.stdout]) handle?.unref()
}
