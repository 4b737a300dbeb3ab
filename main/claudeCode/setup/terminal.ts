import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { homedir } from 'node:os'
import type { Outcome } from '../../../messages/define.ts'
import { swallow } from '../../../platform/debug.ts'
import { withinLimit } from '../../../platform/timeLimit.ts'
import { messageOf } from '../../util/errors.ts'
import { findProgram } from '../../util/processRunner.ts'

/** Each with what it wants before the command. */
const LINUX_TERMINALS = [
  ['x-terminal-emulator', '-e'],
  ['gnome-terminal', '--'],
  ['konsole', '-e'],
  ['xfce4-terminal', '-x'],
  ['kitty'],
  ['alacritty', '-e'],
  ['xterm', '-e'],
] as const

/** Without a screen to open its window on, a terminal ends within this time, in ms. */
const FAILURE_TIME = 1000

const inPowerShell = (text: string) => `'${text.replaceAll("'", "''")}'`

/** A program's path as a command of the terminal's shell. */
export const quotePath = (path: string, system = process.platform): string =>
  system === 'win32' ? `& ${inPowerShell(path)}` : `'${path.replaceAll("'", "'\\''")}'`

/** The program and arguments that show a command in a terminal which stays open; nothing without a terminal. */
export function terminalCommand(
  title: string,
  command: string,
  system = process.platform,
): [program: string, ...args: string[]] | undefined {
  if (system === 'win32') {
    // Encoded, so that cmd.exe never sees a pipe or an ampersand.
    const script = Buffer.from(`$Host.UI.RawUI.WindowTitle = ${inPowerShell(title)}; ${command}`, 'utf16le')
    const powerShell = ['powershell.exe', '-NoExit', '-ExecutionPolicy', 'Bypass', '-EncodedCommand']
    return ['cmd.exe', '/c', 'start', '""', ...powerShell, script.toString('base64')]
  }
  if (system === 'darwin') {
    const tell = 'tell application "Terminal" to'
    const script = `cd ~ && ${command}`.replace(/[\\"]/g, '\\$&')
    return ['osascript', '-e', `${tell} do script "${script}"`, '-e', `${tell} activate`]
  }
  const terminal = LINUX_TERMINALS.find(([name]) => findProgram(name))
  return terminal && [...terminal, 'bash', '-lc', `${command}; exec bash`]
}

/** Runs a command where the user sees it and can stop it. The terminal is theirs, and outlives the browser. */
export async function openTerminal(title: string, command: string): Promise<Outcome> {
  const [program, ...args] = terminalCommand(title, command) ?? []
  const refuse = (reason: string) => ({
    ok: false as const,
    error: `${reason} Open a terminal yourself and run: ${command}`,
  })
  if (!program) return refuse('No terminal app was found.')
  try {
    const terminal = spawn(program, args, {
      cwd: homedir(),
      detached: true,
      stdio: 'ignore',
      windowsHide: true,
      windowsVerbatimArguments: true,
    })
    terminal.on('error', swallow).unref()
    await once(terminal, 'spawn')
    const [code] = (await withinLimit(once(terminal, 'exit'), FAILURE_TIME)) ?? []
    return code ? refuse('The terminal app failed.') : { ok: true }
  } catch (error) {
    return { ok: false, error: `Could not open a terminal: ${messageOf(error)}` }
  }
}
