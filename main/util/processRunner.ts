import { execFile } from 'node:child_process'

const MAX_OUTPUT = 25 * 1024 * 1024

/** How a tool failed. Its own words are in `error`, and often tell what it wants. */
export class ProcessError extends Error {
  override name = 'ProcessError'
  readonly error: string
  readonly data: string

  constructor(error: string, data: string, reason: string) {
    super(`Process terminated: ${error}, ${reason}`)
    this.error = error
    this.data = data
  }
}

interface RunOptions {
  input?: string
  timeout?: number
  maxBuffer: number
}

let lastInLine: Promise<unknown> = Promise.resolve()

/** Runs a command-line tool of this computer. There is no shell between: what the arguments hold stays text. */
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
    this.env = { ...process.env, ...env }
    this.timeout = timeout
  }

  /** Gives what the tool prints, however long it takes; fails with a `ProcessError`. */
  execute(): Promise<string> {
    return this.#run({ maxBuffer: Number.POSITIVE_INFINITY })
  }

  /** The same for tools that must not run side by side, with a text for them to read. */
  async executeInLine(input?: string): Promise<string> {
    const run = () => this.#run({ input, timeout: this.timeout, maxBuffer: MAX_OUTPUT })
    const output = lastInLine.then(run, run)
    lastInLine = output
    return (await output).replace(/\r?\n$/, '')
  }

  async checkCommandExists(): Promise<boolean> {
    const lookUp = new ProcessSpawner(process.platform === 'win32' ? 'where' : 'which', [this.command])
    return lookUp.execute().then(
      place => place !== '',
      () => false,
    )
  }

  #run({ input, ...limits }: RunOptions): Promise<string> {
    return new Promise((resolve, reject) => {
      const options = { ...limits, env: this.env, encoding: 'utf8' } as const
      const child = execFile(this.command, [...this.args], options, (failure, output, error) => {
        if (!failure) {
          resolve(output)
          return
        }
        const isTimeout = failure.killed && failure.code === null && limits.timeout !== undefined
        const reason = isTimeout ? 'ETIMEDOUT' : [failure.signal, failure.code].filter(Boolean).join(', ')
        reject(new ProcessError(error, output, reason))
      })
      // A tool that reads nothing may be gone by now.
      child.stdin?.on('error', () => {}).end(input)
    })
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
