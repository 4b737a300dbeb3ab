import type { ChildProcessWithoutNullStreams } from 'node:child_process'
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import writeFileAtomic from 'write-file-atomic'
import type { AgentError } from '../../messages/agent.ts'
import { withoutKey } from '../agent/failures.ts'
import { serverEntry } from '../util/bearer.ts'
import { startProcess, stopProcess } from '../util/processRunner.ts'
import { userDataPath } from '../util/program.ts'
import { type ClaudeEvent, ClaudeOutput, type Exit } from './output.ts'
import { commandLine } from './program.ts'

const STALL_LIMIT = 5 * 60_000
const STALLED = 'Claude Code stopped responding (no output for 5 minutes), so it was closed.'

export interface ClaudeRun {
  program: string
  /** The one MCP server that it knows, and whose tools are all that it has. */
  server: { name: string; url: string; token: string }
  /** The file in the profile that tells it of the server for as long as it runs. */
  configName: string
  /** Added to its own system prompt. */
  prompt: string
  sessionId: string
  /** Opens the session instead of resuming it. */
  isFirst: boolean
  input: string
  /** Stops it; a stopped run reports nothing more. */
  signal: AbortSignal
  emit(event: ClaudeEvent): void
}

export interface ClaudeRunEnd {
  /** Claude Code no longer has the conversation that it was to resume. Nothing was reported. */
  isLost: boolean
  canResume: boolean
}

/** The system has refused to start the program. */
export class StartFailure extends Error {
  override name = 'StartFailure'

  constructor({ code, message }: NodeJS.ErrnoException) {
    super(code ? `${code}: ${message}` : message)
  }

  card(program: string): AgentError {
    return {
      message: 'Could not start Claude Code.',
      detail: `${this.message}\n${program}`,
      fix: 'claude-setup',
    }
  }
}

/** Claude Code takes "@path" in its input for a file to attach, and a page chooses its own title. */
export const plainTitle = (title: string): string => title.replaceAll('@', '\\@')

const argumentsOf = ({ server, prompt, sessionId, isFirst }: ClaudeRun, configFile: string) => [
  ...['-p', '--output-format', 'stream-json', '--verbose'],
  ...['--tools', '', '--strict-mcp-config', '--mcp-config', configFile],
  ...['--allowedTools', `mcp__${server.name}`, '--permission-mode', 'dontAsk'],
  ...['--append-system-prompt', prompt],
  ...[isFirst ? '--session-id' : '--resume', sessionId],
]

async function watchClaudeCode(child: ChildProcessWithoutNullStreams, run: ClaudeRun): Promise<ClaudeRunEnd> {
  const { signal, isFirst } = run
  const output = new ClaudeOutput(run.emit)
  let startFailure: StartFailure | undefined
  let hasStalled = false
  let watchdog: NodeJS.Timeout | undefined
  const stop = () => stopProcess(child)
  const hear = () => {
    clearTimeout(watchdog)
    watchdog = setTimeout(() => {
      hasStalled = true
      stop()
    }, STALL_LIMIT)
  }

  child.stdout.setEncoding('utf8').on('data', hear).on('data', output.read.bind(output))
  child.stderr.setEncoding('utf8').on('data', hear).on('data', output.readErrors.bind(output))
  child.once('error', error => {
    startFailure = new StartFailure(error)
  })
  child.stdin.end(run.input)
  hear()
  signal.addEventListener('abort', stop)
  if (signal.aborted) stop()
  const exit = await new Promise<Exit>(resolve =>
    child.once('close', (code, signal) => resolve({ code, signal })),
  )
  clearTimeout(watchdog)
  signal.removeEventListener('abort', stop)
  // The last line need not end with a line feed.
  output.read('\n')

  const isLost = !isFirst && !signal.aborted && !hasStalled && output.missesConversation
  const stall = hasStalled ? { message: STALLED, detail: output.details(exit) } : undefined
  const error =
    startFailure?.card(run.program) ?? stall ?? (isLost || signal.aborted ? undefined : output.verdict(exit))
  if (error) run.emit({ kind: 'error', ...error, detail: withoutKey(error.detail ?? '', run.server.token) })
  return { isLost, canResume: isFirst ? output.hasConversation : !isLost }
}

/** Has Claude Code do one task. Throws at once when it can't start; any later failure is an event. */
export function startClaudeRun(run: ClaudeRun): Promise<ClaudeRunEnd> {
  const { name, url, token } = run.server
  const configFile = join(userDataPath, run.configName)
  const removeConfig = () => rmSync(configFile, { force: true })
  writeFileAtomic.sync(configFile, JSON.stringify({ mcpServers: { [name]: serverEntry(url, token) } }), {
    mode: 0o600,
    fsync: false,
  })
  try {
    const child = startProcess(...commandLine(run.program, argumentsOf(run, configFile)), {
      cwd: userDataPath,
      env: { CLAUDE_CODE_DISABLE_ATTACHMENTS: '1' },
    })
    return watchClaudeCode(child, run).finally(removeConfig)
  } catch (error) {
    removeConfig()
    throw new StartFailure(error as Error)
  }
}
