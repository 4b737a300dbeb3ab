import { execFile } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { promisify } from 'node:util'
import { CLAUDE_KEY, type Claude } from './claude.ts'

/** The published program, as `test/package.json` installs it. */
export const CLAUDE_CODE = resolve('test/node_modules/@anthropic-ai/claude-code/bin/claude.exe')

/** An empty home folder, in which a test installs what it wants to be found as Claude Code. */
export interface ClaudeHome {
  folder: string
  /** For the browser, whose children get it. Claude Code then talks only to the stand-in. */
  environment: NodeJS.ProcessEnv
  /** Installs a shell script; without one, the real program. */
  install(script?: string): void
  uninstall(): void
  /** Runs the real program in this home and gives what it prints. */
  claude(...args: string[]): Promise<string>
}

export const RUN_REAL = `exec '${CLAUDE_CODE}' "$@"`

export function makeClaudeHome(api: Claude): ClaudeHome {
  const folder = mkdtempSync(join(tmpdir(), 'corvella-home-'))
  const program = join(folder, '.local/bin/claude')
  mkdirSync(join(folder, '.local/bin'), { recursive: true })
  const environment = {
    HOME: folder,
    CLAUDE_CONFIG_DIR: join(folder, 'claude'),
    CORVELLA_TEST_CLAUDE_ROOT: folder,
    ANTHROPIC_API_KEY: CLAUDE_KEY,
    ANTHROPIC_BASE_URL: api.address,
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
    CLAUDE_CODE_MAX_RETRIES: '0',
  }
  const uninstall = () => rmSync(program, { force: true })
  return {
    folder,
    environment,
    uninstall,
    install(script = RUN_REAL) {
      uninstall()
      writeFileSync(program, `#!/bin/sh\n${script}\n`, { mode: 0o755 })
    },
    async claude(...args) {
      const options = { cwd: folder, env: { PATH: process.env.PATH, ...environment }, timeout: 40_000 }
      return (await promisify(execFile)(CLAUDE_CODE, args, options)).stdout
    },
  }
}

/** The name by which the model knows one of the browser's tools. */
export const viaBridge = (tool: string): string => `mcp__corvella__${tool}`

/** What the model was last offered besides the browser's tools. A placeholder stands in for tools that load later. */
export const otherTools = ({ requests }: Claude): string[] =>
  requests
    .at(-1)!
    .body.tools.map(({ name }) => name)
    .filter(name => !name.startsWith(viaBridge('')) && name !== 'DeferredToolPlaceholder')
