import { randomUUID } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { isRecord } from '../../messages/define.ts'
import { appVersion } from '../util/program.ts'
import { answerEmpty, answerJSON, readBody } from './http.ts'

const PROTOCOL_VERSION = '2025-06-18'
const PARSE_ERROR = { jsonrpc: '2.0', id: null, error: { code: -32700, message: 'Parse error' } }
const METHOD_NOT_FOUND = -32601
const SESSION = 'Mcp-Session-Id'

export interface McpTool {
  name: string
  description: string
  inputSchema: object
}

export type McpContent = { type: 'text'; text: string } | { type: 'image'; data: string; mimeType: string }

export interface ToolResult {
  content: McpContent[]
  isError?: true
}

/** A set of tools as an MCP client meets it. It keeps nothing about a client from one request to the next. */
export interface McpServer {
  name: string
  instructions: string
  /** In characters. */
  maxBody: number
  onClient?(name: string): void
  tools(): McpTool[]
  call(name: string, input: unknown): Promise<ToolResult>
}

export const toolError = (text: string): ToolResult => ({ content: [{ type: 'text', text }], isError: true })

/** The id that a client got as it began, if it is one that says it. */
export const sessionOf = ({ headers }: IncomingMessage): string | undefined =>
  headers[SESSION.toLowerCase()]?.toString()

async function resultOf(server: McpServer, method: unknown, params: Record<string, unknown>) {
  switch (method) {
    case 'initialize': {
      const { clientInfo, protocolVersion } = params
      if (isRecord(clientInfo) && typeof clientInfo.name === 'string') server.onClient?.(clientInfo.name)
      return {
        protocolVersion: protocolVersion || PROTOCOL_VERSION,
        capabilities: { tools: {} },
        serverInfo: { name: server.name, version: appVersion },
        instructions: server.instructions,
      }
    }
    case 'ping':
      return {}
    case 'tools/list':
      return { tools: server.tools() }
    case 'tools/call':
      return server.call(String(params.name), params.arguments ?? {})
    default:
      return undefined
  }
}

/**
 * Answers JSON-RPC over HTTP, for a request whose credential has been checked. It can be withdrawn while the body is on
 * its way or a batch is at work, so `isStillValid` is asked before each message.
 */
export async function serveMcp(
  server: McpServer,
  request: IncomingMessage,
  response: ServerResponse,
  isStillValid: () => boolean,
): Promise<void> {
  if (request.method === 'DELETE') return answerEmpty(response, 200)
  if (request.method !== 'POST') return answerEmpty(response, 405, { Allow: 'POST' })
  let body: unknown
  try {
    body = await readBody(request, server.maxBody)
  } catch {
    return answerJSON(response, 400, PARSE_ERROR)
  }

  const answers: object[] = []
  for (const message of Array.isArray(body) ? body : [body]) {
    if (!isRecord(message) || message.id === undefined || message.id === null) continue
    if (!isStillValid()) return answerEmpty(response, 401)
    const { id, method, params } = message
    if (method === 'initialize') response.setHeader(SESSION, randomUUID())
    const result = await resultOf(server, method, isRecord(params) ? params : {})
    const error = { code: METHOD_NOT_FOUND, message: `Method not found: ${method}` }
    answers.push({ jsonrpc: '2.0', id, ...(result ? { result } : { error }) })
  }
  if (answers.length === 0) answerEmpty(response, 202)
  else answerJSON(response, 200, Array.isArray(body) ? answers : answers[0])
}
