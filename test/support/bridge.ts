import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { type IncomingMessage, request } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import { removeFolder } from '../../main/util/removeFolder.ts'
import { type Browser, type BrowserWindow, freePort, startBrowser } from './browser.ts'
import { keepTrying, nextEvent } from './wait.ts'

export interface BridgeRecord {
  port: number
  token: string
  phoneToken: string
}

export interface Ask {
  method?: string
  token?: string
  headers?: Record<string, string>
  /** A text is sent as it stands. */
  body?: unknown
}

export interface BrowserWithBridge extends Browser {
  /** As the profile's file has it now. */
  record(): BridgeRecord
  /** A plain request to the bridge; a body of JSON comes parsed. */
  // biome-ignore lint/suspicious/noExplicitAny: the assertions say what the body must be
  ask(path: string, options?: Ask): Promise<{ status: number | undefined; body: any }>
  /** The official MCP client, with the bridge's token. */
  connect(name?: string): Promise<Client>
}

/** Test files run side by side, so each profile has a port of its own. */
export async function profileWithBridge(
  folder = mkdtempSync(join(tmpdir(), 'corvella-bridge-')),
): Promise<string> {
  writeFileSync(join(folder, 'claudeCodeBridge.json'), JSON.stringify({ port: await freePort() }))
  return folder
}

export async function startWithBridge(
  options: Parameters<typeof startBrowser>[0] = {},
): Promise<BrowserWithBridge> {
  const userDataPath = options.userDataPath ?? (await profileWithBridge())
  const browser = await startBrowser({ ...options, userDataPath })
  const record = (): BridgeRecord =>
    JSON.parse(readFileSync(join(userDataPath, 'claudeCodeBridge.json'), 'utf8'))
  await keepTrying("the bridge's tokens", () => record().token)
  return {
    ...browser,
    record,
    async ask(path, { token, headers, body, method = body === undefined ? 'GET' : 'POST' } = {}) {
      const authorization = token && { Authorization: `Bearer ${token}` }
      const sent = request(`http://127.0.0.1:${record().port}${path}`, {
        method,
        agent: false,
        headers: { ...authorization, ...headers },
      })
      sent.end(typeof body === 'string' ? body : JSON.stringify(body))
      const [answer] = (await nextEvent(sent, 'response')) as [IncomingMessage]
      const content = await text(answer)
      return { status: answer.statusCode, body: content && JSON.parse(content) }
    },
    async connect(name = 'Test app') {
      const { port, token } = record()
      const client = new Client({ name, version: '1' })
      const requestInit = { headers: { Authorization: `Bearer ${token}` } }
      await client.connect(
        new StreamableHTTPClientTransport(new URL(`http://127.0.0.1:${port}/mcp`), { requestInit }),
      )
      return client
    },
    async close() {
      await browser.close()
      if (!options.userDataPath) removeFolder(userDataPath)
    },
  }
}

/** A tool's text, with "Failed: " before that of a failure. */
export async function callTool(
  client: Client,
  name: string,
  input: Record<string, unknown> = {},
): Promise<string> {
  const { content, isError } = await client.callTool({ name, arguments: input })
  return (isError ? 'Failed: ' : '') + (content as { text?: string }[]).map(block => block.text).join('\n')
}

export const APPROVAL = `document.querySelector('.message-box')`

export async function answerApproval(
  window: BrowserWindow,
  answer: 'Allow' | 'Always allow' | "Don't allow",
) {
  const place = ["Don't allow", 'Always allow', 'Allow'].indexOf(answer) + 1
  await window.click(`.message-box .dialog-buttons button:nth-child(${place})`)
  await window.until(`!${APPROVAL}`)
}
