import { type ChildProcess, type ChildProcessWithoutNullStreams, spawn } from 'node:child_process'
import { once } from 'node:events'
import { accessSync, constants, statSync } from 'node:fs'
import { delimiter, isAbsolute, join } from 'node:path'
import { swallow } from '../../platform/debug.ts'
import { oneAtATime } from './overlap.ts'

const MAX_OUTPUT = 25 * 1024 * 1024
/** How long a tool has to end by itself once it was asked to. */
const STOP_GRACE = 2000

export interface StartOptions {
  /** The working folder. */
  cwd?: string
  /** Added to the browser's own environment. */
  env?: NodeJS.ProcessEnv
  /** Only for the command scripts of Windows, which no other way starts. */
  shell?: boolean
}

export interface RunOptions extends StartOptions {
  /** The tool's input is closed after this text, or at once. */
  input?: string
  /** In ms; a tool that takes longer is stopped. */
  timeout?: number
  /** In bytes, of each stream; a tool that prints more is stopped. */
  maxOutput?: number
  /** Stops the tool. */
  signal?: AbortSignal
}

export interface ProcessResult {
  /** Why the run failed: the system's word (ENOENT, ETIMEDOUT, ENOBUFS, ABORT_ERR), a signal or the exit code. */
  failure?: string
  out: string
  errOut: string
}

const running = new Set<ChildProcess>()

/**
 * Starts a tool whose streams the caller reads. There is no shell between: what the arguments hold stays text. One
 * that is still there when the browser quits is stopped.
 */
export function startProcess(
  command: string,
  args: readonly string[],
  { cwd, env, shell }: StartOptions = {},
): ChildProcessWithoutNullStreams {
  const child = spawn(command, args, { cwd, shell, env: { ...process.env, ...env }, windowsHide: true })
  // A tool that reads nothing may be gone before its input is written.
  child.stdin.on('error', swallow)
  child.on('error', swallow).once('close', () => running.delete(child))
  running.add(child)
  return child
}

/** Starts a program that goes on when the browser has ended. Fails when the system can't start it. */
export async function startDetached(
  command: string,
  args: readonly string[],
  { cwd, env }: StartOptions = {},
): Promise<ChildProcess> {
  const child = spawn(command, args, {
    cwd,
    env: { ...process.env, ...env },
    detached: true,
    // A pipe of ours would break with us.
    stdio: 'ignore',
    windowsHide: true,
  })
  child.on('error', swallow).unref()
  await once(child, 'spawn')
  return child
}

/** Asks the tool to end, and ends it if it doesn't. Settles when it is gone. */
export async function stopProcess(child: ChildProcess): Promise<void> {
  if (child.pid !== undefined && child.exitCode === null && child.signalCode === null) {
    const force = setTimeout(() => child.kill('SIGKILL'), STOP_GRACE)
    await new Promise(resolve => child.once('exit', resolve).kill())
    clearTimeout(force)
  }
  // A child of the tool may hold these open for ever, and with them the 'close' event.
  child.stdout?.destroy()
  child.stderr?.destroy()
}

/** Called as the program quits. */
export async function stopAllProcesses(): Promise<void> {
  await Promise.all([...running].map(stopProcess))
}

/** Runs a tool to its end. Never fails: the result tells how it went. */
export async function runProcess(
  command: string,
  args: readonly string[],
  { input, timeout, maxOutput = MAX_OUTPUT, signal, ...start }: RunOptions = {},
): Promise<ProcessResult> {
  if (signal?.aborted) return { failure: 'ABORT_ERR', out: '', errOut: '' }
  let child: ChildProcessWithoutNullStreams
  try {
    child = startProcess(command, args, start)
  } catch (error) {
    return { failure: reasonOf(error as Error), out: '', errOut: '' }
  }
  let failure: string | undefined
  const stop = (reason: string) => {
    failure ??= reason
    stopProcess(child)
  }
  const collect = (stream: NodeJS.ReadableStream) => {
    const pieces: Buffer[] = []
    let size = 0
    stream.on('data', (piece: Buffer) => {
      if (size < maxOutput) pieces.push(piece)
      size += piece.length
      if (size > maxOutput) stop('ENOBUFS')
    })
    return () => Buffer.concat(pieces, Math.min(size, maxOutput)).toString()
  }
  const out = collect(child.stdout)
  const errOut = collect(child.stderr)
  const timer = timeout ? setTimeout(stop, timeout, 'ETIMEDOUT') : undefined
  const onAbort = () => stop('ABORT_ERR')
  signal?.addEventListener('abort', onAbort)
  child.once('error', error => stop(reasonOf(error))).stdin.end(input)

  await new Promise(resolve => child.once('close', resolve))
  clearTimeout(timer)
  signal?.removeEventListener('abort', onAbort)
  if (child.exitCode !== 0) failure ??= String(child.signalCode ?? child.exitCode)
  return { ...(failure && { failure }), out: out(), errOut: errOut() }
}

/** Only the code: the message of a refused start can quote the arguments, and those can hold a secret. */
const reasonOf = (error: NodeJS.ErrnoException) => error.code ?? error.name

function isProgram(file: string): boolean {
  try {
    accessSync(file, constants.X_OK)
    return statSync(file).isFile()
  } catch {
    return false
  }
}

/** Where the search path has a tool of this name. It starts no process, which would hold up every page. */
export function findProgram(name: string): string | undefined {
  const endings = process.platform === 'win32' ? ['.exe', '.cmd'] : ['']
  if (isAbsolute(name)) return [name, ...endings.map(ending => name + ending)].find(isProgram)
  const folders = (process.env.PATH ?? '').split(delimiter).filter(folder => isAbsolute(folder))
  return folders.flatMap(folder => endings.map(ending => join(folder, name + ending))).find(isProgram)
}

/** How a tool failed. Its own words are in `error`, and often tell what it wants. */
export class ProcessError extends Error {
  override name = 'ProcessError'
  readonly error: string
  readonly data: string
  /** As `failure` of a result. */
  readonly reason: string

  constructor(error: string, data: string, reason: string) {
    super(`Process terminated: ${error}, ${reason}`)
    this.error = error
    this.data = data
    this.reason = reason
  }
}

const inLine = oneAtATime()

/** A call of a command-line tool, for those who want only what it prints. */
export class ProcessSpawner {
  readonly command: string
  readonly args: readonly string[]
  readonly env: NodeJS.ProcessEnv
  readonly timeout: number | undefined

  /** `timeout` is in ms; a tool that takes longer is ended. */
  constructor(
    command: string,
    args: readonly string[] = [],
    env: Record<string, string> = {},
    timeout?: number,
  ) {
    this.command = command
    this.args = args
    this.env = env
    this.timeout = timeout
  }

  /** Gives what the tool prints, however much it is; fails with a `ProcessError`. */
  execute(options: Pick<RunOptions, 'cwd' | 'signal'> = {}): Promise<string> {
    return this.#run({ ...options, maxOutput: Number.POSITIVE_INFINITY })
  }

  /** The same for tools that must not run side by side, with a text for them to read. */
  async executeInLine(input?: string, options: Pick<RunOptions, 'cwd' | 'signal'> = {}): Promise<string> {
    const run = () => this.#run({ ...options, input })
    return (await inLine(run)).replace(/\r?\n$/, '')
  }

  async checkCommandExists(): Promise<boolean> {
    return findProgram(this.command) !== undefined
  }

  async #run(options: RunOptions): Promise<string> {
    const { command, args, env, timeout } = this
    const { failure, out, errOut } = await runProcess(command, args, { ...options, env, timeout })
    if (failure) throw new ProcessError(errOut, out, failure)
    return out
  }
}

/** 1 when the second version is newer, -1 when the first is. A part that is no number decides nothing. */
export function compareVersions(first: string, second: string): -1 | 0 | 1 {
  const others = second.split('.').map(part => Number.parseInt(part, 10))
  for (const [index, part] of first.split('.').entries()) {
    const difference = (others[index] ?? Number.NaN) - Number.parseInt(part, 10)
    if (difference > 0) return 1
    if (difference < 0) return -1
  }
  return 0
}
