import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { findProgram } from '../util/processRunner.ts'

export const isLauncher = (program: string): boolean => /\.cmd$/i.test(program)

/** A launcher of Windows needs a shell, and only wraps the program that its package holds. */
function realClaude(program: string): string {
  if (!isLauncher(program)) return program
  const wrapped = join(dirname(program), 'node_modules', '@anthropic-ai', 'claude-code', 'bin', 'claude.exe')
  return existsSync(wrapped) ? wrapped : program
}

function usualPlaces(): string[] {
  const { USERPROFILE, HOME, APPDATA } = process.env
  const home = USERPROFILE || HOME
  const places =
    process.platform === 'win32'
      ? [home && join(home, '.local', 'bin', 'claude.exe'), APPDATA && join(APPDATA, 'npm', 'claude.cmd')]
      : [home && join(home, '.local/bin/claude'), '/usr/local/bin/claude', '/opt/homebrew/bin/claude']
  return places.flatMap(place => place || [])
}

/** The user's Claude Code. It is looked for anew each time, as they may just have installed it. */
export function findClaude(): string | null {
  // Tests name a folder, so as never to find the Claude Code of whoever runs them.
  const { CORVELLA_CLAUDE_PATH: named, CORVELLA_TEST_CLAUDE_ROOT: root = '' } = process.env
  if (named) return named
  const found = usualPlaces().find(place => existsSync(place)) ?? findProgram('claude')
  return found?.startsWith(root) ? realClaude(found) : null
}

/** A script can stand in for Claude Code. */
export const commandLine = (program: string, args: readonly string[]): [string, readonly string[]] =>
  /\.m?js$/i.test(program) ? [process.execPath, [program, ...args]] : [program, args]
