import { spawn } from 'node:child_process'
import { once } from 'node:events'

const ALERT_MAC = ['on run words', 'display alert "Corvella" message (item 1 of words)', 'end run']

/** What desktops bring along for a message, the best first. Debian's Chromium needs the last one itself. */
function dialogs(text: string): string[][] {
  if (process.platform === 'darwin') return [['osascript', ...ALERT_MAC.flatMap(line => ['-e', line]), text]]
  if (process.platform !== 'linux') return []
  return [
    ['zenity', '--error', '--no-markup', '--title=Corvella', `--text=${text}`],
    ['kdialog', '--title=Corvella', `--error=${text}`],
    ['xmessage', '-center', '-title', 'Corvella', '-buttons', 'OK', '-default', 'OK', `\n${text}\n`],
  ]
}

/** Tells why the program ends, unless a terminal shows that already. It needs no window of ours, and outlives us. */
export async function alertWithoutWindow(text: string): Promise<void> {
  if (process.stderr.isTTY) return
  for (const [program, ...args] of dialogs(text)) {
    const child = spawn(program!, args, { stdio: 'ignore', detached: true })
    child.unref()
    const isThere = await once(child, 'spawn').then(
      () => true,
      () => false,
    )
    if (isThere) return
  }
}
