import { createHash } from 'node:crypto'
import { lstatSync, mkdirSync, renameSync, rmSync } from 'node:fs'
import { connect, createServer, type Server, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'

/** A later start of the same profile, which leaves its command line to the running one. */
export interface Launch {
  args: string[]
  folder: string
}

const ANSWER_LIMIT = 5000
const MAX_LAUNCH = 1024 * 1024

/** A folder that only this user can enter, so that nobody else can listen in our place or talk to us. */
function socketFolder(): string {
  const { XDG_RUNTIME_DIR } = process.env
  if (XDG_RUNTIME_DIR) return XDG_RUNTIME_DIR
  const folder = join(tmpdir(), `corvella-${process.getuid?.() ?? 'user'}`)
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const { uid, mode } = lstatSync(folder)
  if (process.getuid && (uid !== process.getuid() || (mode & 0o077) !== 0)) {
    throw new Error(`${folder} belongs to somebody else; set XDG_RUNTIME_DIR to a folder of your own.`)
  }
  return folder
}

function socketPath(userDataPath: string): string {
  const name = createHash('sha256').update(resolve(userDataPath)).digest('hex').slice(0, 32)
  if (process.platform === 'win32') return `\\\\.\\pipe\\corvella-${name}`
  return join(socketFolder(), `corvella-${name}.sock`)
}

/** Gives whether a running program took the launch; fails when one is there and does not answer. */
function handOver(path: string, launch: Launch): Promise<boolean> {
  return new Promise((done, fail) => {
    const socket = connect(path)
    socket.setTimeout(ANSWER_LIMIT, () => {
      socket.destroy()
      fail(new Error('Corvella is already running with this profile, but does not answer.'))
    })
    socket.once('error', () => done(false))
    socket.once('data', () => {
      socket.end()
      done(true)
    })
    socket.end(JSON.stringify(launch))
  })
}

function listen(path: string): Promise<Server | undefined> {
  return new Promise((done, fail) => {
    const server = createServer({ allowHalfOpen: true })
    server.once('error', (error: NodeJS.ErrnoException) => {
      if (error.code === 'EADDRINUSE') done(undefined)
      else fail(error)
    })
    server.listen(path, () => done(server))
  })
}

function isListening(path: string): Promise<boolean> {
  return new Promise(done => {
    const socket: Socket = connect(path, () => {
      socket.destroy()
      done(true)
    })
    socket.once('error', () => done(false))
  })
}

/** Only the lock knows: a process id may have gone to another program since a crash. */
export const isProfileRunning = (userDataPath: string): Promise<boolean> =>
  isListening(socketPath(userDataPath))

/** Takes a dead program's socket away. Should a quicker start have put its own there, it gets it back. */
async function removeDead(path: string): Promise<void> {
  const aside = `${path}.${process.pid}`
  try {
    renameSync(path, aside)
  } catch {
    return
  }
  if (await isListening(aside)) renameSync(aside, path)
  else rmSync(aside, { force: true })
}

function isLaunch(value: unknown): value is Launch {
  const { args, folder } = (value ?? {}) as Partial<Launch>
  return Array.isArray(args) && args.every(arg => typeof arg === 'string') && typeof folder === 'string'
}

function receive(socket: Socket, onLaunch: (launch: Launch) => void): void {
  let text = ''
  socket.setEncoding('utf8')
  socket.on('error', () => socket.destroy())
  socket.on('data', (more: string) => {
    text += more
    if (text.length > MAX_LAUNCH) socket.destroy()
  })
  socket.on('end', () => {
    try {
      const launch: unknown = JSON.parse(text)
      if (isLaunch(launch)) onLaunch(launch)
    } catch {
      // A probe that only looks whether anybody is there sends nothing.
    }
    socket.end('ok')
  })
}

/**
 * One program serves one profile folder. Gives false when another one runs already: it has taken this launch over,
 * and this process has nothing left to do.
 */
export async function takeSingleInstanceLock(
  userDataPath: string,
  launch: Launch,
  onLaunch: (launch: Launch) => void,
): Promise<boolean> {
  const path = socketPath(userDataPath)
  for (;;) {
    const server = await listen(path)
    if (server) {
      server.on('connection', socket => receive(socket, onLaunch))
      server.unref()
      // Closing removes the socket's file, of which every guest would leave one.
      process.once('exit', () => server.close())
      return true
    }
    if (await handOver(path, launch)) return false
    await removeDead(path)
  }
}
