import { cutText } from '../../../ext/cleanText.ts'
import { isRecord } from '../../../messages/define.ts'
import type { McpContent, McpTool } from '../mcp.ts'

const TOOL_NAME = /^[A-Za-z_][A-Za-z0-9_]{0,63}$/
const MAX_TOOLS = 40
const MAX_SCHEMA = 20_000
const MAX_DESCRIPTION = 2000
const MAX_BLOCKS = 10
const MAX_TEXT = 200_000
const MAX_IMAGE = 8_000_000
const IMAGE_TYPES = ['image/png', 'image/jpeg']

function cleanTool(entry: unknown): McpTool | undefined {
  if (!isRecord(entry) || typeof entry.name !== 'string' || !TOOL_NAME.test(entry.name)) return undefined
  const schema = entry.input_schema ?? entry.inputSchema
  if (!isRecord(schema) || schema.type !== 'object' || JSON.stringify(schema).length > MAX_SCHEMA)
    return undefined
  return { name: entry.name, description: cutText(entry.description, MAX_DESCRIPTION), inputSchema: schema }
}

/** The phone's tools, or nothing when one of them is no good. */
export function cleanPhoneTools(list: unknown): McpTool[] | undefined {
  if (!Array.isArray(list) || list.length === 0 || list.length > MAX_TOOLS) return undefined
  const tools = list.flatMap(entry => cleanTool(entry) ?? [])
  return new Set(tools.map(({ name }) => name)).size === list.length ? tools : undefined
}

const textBlock = (text: unknown): McpContent => ({ type: 'text', text: cutText(text, MAX_TEXT) })

function cleanBlock(block: unknown): McpContent | undefined {
  if (!isRecord(block)) return undefined
  const { type, text, data, mimeType } = block
  if (type === 'text') return textBlock(text)
  if (type !== 'image' || typeof data !== 'string' || typeof mimeType !== 'string') return undefined
  const isImage =
    IMAGE_TYPES.includes(mimeType) && data.length <= MAX_IMAGE && /^[A-Za-z0-9+/]+=*$/.test(data)
  return isImage ? { type, data, mimeType } : undefined
}

/** What is usable of the phone's answer to a tool call; at least an empty text. */
export function cleanPhoneContent(content: unknown): McpContent[] {
  if (typeof content === 'string') return [textBlock(content)]
  const blocks = Array.isArray(content)
    ? content.slice(0, MAX_BLOCKS).flatMap(block => cleanBlock(block) ?? [])
    : []
  return blocks.length > 0 ? blocks : [textBlock('')]
}
