import { execFile, spawn } from 'node:child_process'
import { readFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import { promisify } from 'node:util'

const run = promisify(execFile)

/** Some openers end only with the program that they start: after this time the opening counts as done. */
const OPENS_WITHIN = 3000

/** What the desktop does for us. Every program is started directly, never through a command line. */
export const shell = {
  /** Opens an address with the program that the system has for it. */
  async openAddress(address: string): Promise<void> {
    // Written anew by the parser it begins with its scheme, so no program takes it for an option.
    await open(new URL(address).href)
  },

  /** Opens a file or folder with the program that the system has for it. */
  async openPath(path: string): Promise<void> {
    await open(resolve(path))
  },

  /** Shows a file in the file manager, selected where the desktop can do that. */
  async showInFolder(path: string): Promise<void> {
    const file = resolve(path)
    if (process.platform === 'darwin') await run('open', ['-R', file])
    else if (process.platform === 'win32') {
      spawn('explorer.exe', [`/select,"${file}"`], { windowsVerbatimArguments: true, detached: true }).unref()
    } else await selectInFileManager(file).catch(() => open(dirname(file)))
  },

  /**
   * The name of the application that opens addresses of a scheme, such as "mailto"; nothing when there is none.
   * Only Linux desktops tell: elsewhere every scheme counts as registered, and its own name stands for the program.
   */
  async applicationFor(scheme: string): Promise<string | undefined> {
    if (process.platform !== 'linux') return scheme
    const entry = await defaultEntry(scheme)
    return entry && ((await entryName(entry)) ?? entry.replace(/\.desktop$/, ''))
  },
}

const OPENERS: Partial<Record<NodeJS.Platform, string[]>> = {
  darwin: ['open'],
  win32: ['rundll32.exe', 'url.dll,FileProtocolHandler'],
}

function open(target: string): Promise<void> {
  const [program, ...before] = OPENERS[process.platform] ?? ['xdg-open']
  return new Promise((resolve, reject) => {
    const child = spawn(program!, [...before, target], { stdio: 'ignore', detached: true })
    child.unref()
    const timer = setTimeout(resolve, OPENS_WITHIN)
    const end = (code: number | null) => {
      clearTimeout(timer)
      if (code === 0) resolve()
      else reject(new Error(`No program could open ${target}`))
    }
    child.once('error', () => end(null))
    child.once('exit', end)
  })
}

async function selectInFileManager(file: string): Promise<void> {
  // A comma would begin the next address of the list.
  const address = pathToFileURL(file).href.replaceAll(',', '%2C')
  await run('dbus-send', [
    '--session',
    '--print-reply',
    '--dest=org.freedesktop.FileManager1',
    '/org/freedesktop/FileManager1',
    'org.freedesktop.FileManager1.ShowItems',
    `array:string:${address}`,
    'string:',
  ])
}

async function defaultEntry(scheme: string): Promise<string | undefined> {
  try {
    const { stdout } = await run('xdg-mime', ['query', 'default', `x-scheme-handler/${scheme.toLowerCase()}`])
    return stdout.trim() || undefined
  } catch {
    return undefined
  }
}

async function entryName(entry: string): Promise<string | undefined> {
  const own = process.env.XDG_DATA_HOME || join(homedir(), '.local/share')
  const shared = (process.env.XDG_DATA_DIRS || '/usr/local/share:/usr/share').split(':')
  for (const folder of [own, ...shared]) {
    const text = await readFile(join(folder, 'applications', entry), 'utf8').catch(() => '')
    const name = /^Name=(.+)$/m.exec(text)?.[1]
    if (name) return name.trim()
  }
  return undefined
}
