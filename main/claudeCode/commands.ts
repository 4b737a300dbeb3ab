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
  input?: string,
): Promise<ProcessResult> {
  const options = { cwd: homedir(), timeout, maxOutput: MAX_OUTPUT, input }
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

/** Gives what went wrong, if anything did. */
async function addAs(
  program: string,
  name: string,
  add: () => Promise<ProcessResult>,
): Promise<string | undefined> {
  let result = await add()
  // Only then: an entry that works must not be lost to an add that fails for another reason.
  if (result.failure && /already exists/i.test(result.out + result.errOut)) {
    await removeServer(program, name)
    result = await add()
  }
  return result.failure && (lastLines(result.out + result.errOut) || describeFailure(result.failure))
}

/** Registers an MCP server for all the user's projects. Gives what went wrong, if anything did. */
export const addServer = (program: string, name: string, args: string[]): Promise<string | undefined> =>
  addAs(program, name, () => runClaudeCommand(program, ['mcp', 'add', '--scope', 'user', ...args]))

/** The same for one with a secret in its headers: every user of the computer can read the arguments of a program. */
export async function addServerPrivately(
  program: string,
  name: string,
  entry: { type: string; url: string; headers: Record<string, string> },
): Promise<string | undefined> {
  const args = ['mcp', 'add-json', '--scope', 'user', name, '-']
  const failure = await addAs(program, name, () =>
    runClaudeCommand(program, args, USUAL_LIMIT, JSON.stringify(entry)),
  )
  // An older Claude Code reads no input here.
  if (!failure?.startsWith('Invalid configuration')) return failure
  const headers = Object.entries(entry.headers).flatMap(([header, value]) => [
    '--header',
    `${header}: ${value}`,
  ])
  return addServer(program, name, ['--transport', entry.type, name, entry.url, ...headers])
}
