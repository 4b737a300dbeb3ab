import { cpSync, mkdtempSync, rmSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { build } from 'esbuild'
import { type Browser, type BrowserOptions, freePort, startBrowser } from './browser.ts'
import { within } from './wait.ts'

export interface BrowserWithTools extends Browser {
  /** Gives a tool's text, its blocks as JSON, or "Failed: " and why. */
  tool(name: string, input?: object): Promise<string>
}

/** Starts the program as `agentToolsProgram.ts` extends it. */
export async function startWithTools(options?: BrowserOptions): Promise<BrowserWithTools> {
  const folder = mkdtempSync(join(tmpdir(), 'corvella-tools-'))
  const program = join(folder, 'dist', 'withTools.js')
  cpSync('dist', join(folder, 'dist'), { recursive: true })
  for (const name of ['node_modules', 'package.json']) symlinkSync(resolve(name), join(folder, name))
  await build({
    entryPoints: ['test/support/agentToolsProgram.ts'],
    outfile: program,
    bundle: true,
    platform: 'node',
    format: 'esm',
    packages: 'external',
  })
  const port = await freePort()
  const environment = { TOOLS_PORT: String(port), CORVELLA_VERSION: '0.0.0' }
  const browser = await startBrowser({
    ...options,
    program,
    environment,
    settings: { ...options?.settings, agentEngine: 'api' },
  })
  return {
    ...browser,
    async tool(name, input = {}) {
      const answer = fetch(`http://127.0.0.1:${port}`, {
        method: 'POST',
        body: JSON.stringify({ name, input }),
      })
      return (await within(`the tool ${name}`, answer)).text()
    },
    async close() {
      await browser.close()
      rmSync(folder, { recursive: true, force: true })
    },
  }
}
