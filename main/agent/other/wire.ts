import type { Provider } from '../../../messages/agent.ts'
import type { ToolOutput } from '../tools/catalogue.ts'

export interface OtherImage {
  mime: string
  /** In base64. */
  data: string
}

export interface OtherCall {
  id: string
  name: string
  args: Record<string, unknown>
}

/** An entry of the conversation, in a form of its own from which either provider's is made for each request. */
export interface OtherMessage {
  role: 'user' | 'assistant' | 'tool'
  content: string
  images?: OtherImage[]
  toolCalls?: OtherCall[]
  /** The call that a tool entry answers. */
  toolCallId?: string
  toolName?: string
}

/** Local models have small memories: only so many tool results go out in full, and one entry's images. */
const FULL_RESULTS = 2

/** Tool messages carry no images; these follow in a message of the user. */
export function splitToolOutput(output: ToolOutput): { text: string; images: OtherImage[] } {
  if (typeof output === 'string') return { text: output, images: [] }
  const images = output.flatMap(block =>
    block.type === 'image' ? { mime: block.source.media_type, data: block.source.data } : [],
  )
  const texts = output.flatMap(block => (block.type === 'text' && block.text ? block.text : []))
  if (images.length > 0) texts.push('The screenshot is attached in the next message.')
  return { text: texts.join('\n') || '(done)', images }
}

const forOllama = ({ role, content, images, toolCalls, toolName }: OtherMessage) => ({
  role,
  content,
  ...(images?.length && { images: images.map(({ data }) => data) }),
  ...(toolCalls && {
    tool_calls: toolCalls.map(({ name, args }) => ({ function: { name, arguments: args } })),
  }),
  ...(role === 'tool' && { tool_name: toolName }),
})

function forOpenAI({ role, content, images, toolCalls, toolCallId }: OtherMessage): object {
  if (role === 'tool') return { role, tool_call_id: toolCallId, content }
  if (role === 'assistant') {
    const calls = toolCalls?.map(({ id, name, args }) => ({
      id,
      type: 'function',
      function: { name, arguments: JSON.stringify(args) },
    }))
    return { role, content: content || null, ...(calls && { tool_calls: calls }) }
  }
  if (!images?.length) return { role, content }
  const pictures = images.map(({ mime, data }) => ({
    type: 'image_url',
    image_url: { url: `data:${mime};base64,${data}` },
  }))
  return { role, content: [{ type: 'text', text: content }, ...pictures] }
}

export function toWireMessages(provider: Provider, history: OtherMessage[], system: string): object[] {
  const fullResults = history.filter(({ role }) => role === 'tool').slice(-FULL_RESULTS)
  const withImages = history.findLast(({ images }) => images?.length)
  const shorten = (entry: OtherMessage): OtherMessage => ({
    ...entry,
    images: entry === withImages ? entry.images : undefined,
    content:
      entry.role === 'tool' && !fullResults.includes(entry)
        ? '(older result removed to save space)'
        : entry.content,
  })
  return [
    { role: 'system', content: system },
    ...history.map(shorten).map(provider === 'ollama' ? forOllama : forOpenAI),
  ]
}
