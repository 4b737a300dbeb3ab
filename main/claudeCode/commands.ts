import { homedir } from 'node:os'
import { type ProcessResult, runProcess } from '../util/processRunner.ts'
import { commandLine, isLauncher } from './program.ts'

const USUAL_LIMIT = 30_000
const MAX_OUTPUT = 4 * 1024 * 1024

const quoted = (text: string) => `"${text}"`

/** Runs one command of Claude Code that asks nothing. */
export function runClaudeCommand(
  program: string,
  args: readonly string[],
  timeout = USUAL_LIMIT,
): Promise<ProcessResult> {
  const options = { cwd: homedir(), timeout, maxOutput: MAX_OUTPUT }
  if (isLauncher(program)) return runProcess(quoted(program), args.map(quoted), { ...options, shell: true })
  return runProcess(...commandLine(program, args), options)
}

/** Where a program says what went wrong. */
export const lastLines = (text: string): string => text.trim().split(/\r?\n/).slice(-2).join(' ')

export function describeFailure(failure: string): string {
  if (failure === 'ETIMEDOUT') return 'Claude Code did not answer in time.'
  return `Claude Code failed (${/^\d+$/.test(failure) ? `exit code ${failure}` : failure}).`
}

export const removeServer = (program: string, name: string): Promise<ProcessResult> =>
  runClaudeCommand(program, ['mcp', 'remove', name, '--scope', 'user'])

/** Registers an MCP server for all the user's projects. Gives what went wrong, if anything did. */
export async function addServer(program: string, name: string, args: string[]): Promise<string | undefined> {
  const add = () => runClaudeCommand(program, ['mcp', 'add', '--scope', 'user', ...args])
  let result = await add()
  // Only then: an entry that works must not be lost to an add that fails for another reason.
  if (result.failure && /already exists/i.test(result.out + result.errOut)) {
    await removeServer(program, name)
    result = await add()
  }
  return result.failure && (lastLines(result.out + result.errOut) || describeFailure(result.failure))
}
