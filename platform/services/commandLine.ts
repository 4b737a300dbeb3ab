import { execFile } from 'node:child_process'
import { readFile } from 'node:fs/promises'
import { promisify } from 'node:util'

const run = promisify(execFile)

async function ask(pid: number): Promise<string> {
  if (process.platform === 'linux') {
    const words = await readFile(`/proc/${pid}/cmdline`, 'utf8')
    return words.replaceAll('\0', ' ')
  }
  const query = `(Get-CimInstance Win32_Process -Filter "ProcessId=${pid}").CommandLine`
  const { stdout } =
    process.platform === 'win32'
      ? await run('powershell.exe', ['-NoProfile', '-Command', query], { windowsHide: true })
      : await run('ps', ['-ww', '-o', 'command=', '-p', String(pid)])
  return stdout
}

/** What a process was started with; empty when there is none with this number, or it has just ended. */
export const commandLineOf = (pid: number): Promise<string> => ask(pid).catch(() => '')
