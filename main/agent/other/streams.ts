import { asList, asRecord, asText, parseJSON } from '../../util/json.ts'

export interface RawCall {
  id?: string
  name: string
  /** As they came: an object, a text, or nothing. */
  rawArgs: unknown
}

export interface StreamListener {
  onThinking(text: string): void
  onText(text: string): void
}

/** Reads one turn of the model, and gives its calls. */
type Reader = (body: AsyncIterable<Uint8Array>, listener: StreamListener) => Promise<RawCall[]>

/** The lines that are not blank. A piece of the body can end anywhere, also within a character. */
async function* readLines(body: AsyncIterable<Uint8Array>): AsyncGenerator<string> {
  const decoder = new TextDecoder()
  let rest = ''
  for await (const piece of body) {
    const lines = (rest + decoder.decode(piece, { stream: true })).split('\n')
    rest = lines.pop() ?? ''
    yield* lines.map(line => line.trim()).filter(Boolean)
  }
  const last = (rest + decoder.decode()).trim()
  if (last) yield last
}

const errorText = (error: unknown) =>
  asText(error) || asText(asRecord(error).message) || JSON.stringify(error)

function pass({ onThinking, onText }: StreamListener, thinking: string, text: string): void {
  if (thinking) onThinking(thinking)
  if (text) onText(text)
}

export const readOllama: Reader = async (body, listener) => {
  const calls: RawCall[] = []
  for await (const line of readLines(body)) {
    const { error, message } = asRecord(parseJSON(line))
    if (error) throw new Error(`Ollama: ${errorText(error)}`)
    const { thinking, content, tool_calls } = asRecord(message)
    pass(listener, asText(thinking), asText(content))
    for (const call of asList(tool_calls)) {
      const { name, arguments: rawArgs } = asRecord(asRecord(call).function)
      calls.push({ name: asText(name), rawArgs })
    }
  }
  return calls
}

export const readOpenAI: Reader = async (body, listener) => {
  const calls = new Map<unknown, RawCall & { rawArgs: string }>()
  for await (const line of readLines(body)) {
    if (!line.startsWith('data:')) continue
    const data = line.slice('data:'.length).trim()
    if (data === '[DONE]') break
    const { error, choices } = asRecord(parseJSON(data))
    if (error) throw new Error(`The AI server: ${errorText(error)}`)
    const delta = asRecord(asRecord(asList(choices)[0]).delta)
    pass(listener, asText(delta.reasoning_content) || asText(delta.reasoning), asText(delta.content))
    for (const fragment of asList(delta.tool_calls).map(asRecord)) {
      // A fragment without an index is a call of its own.
      const index = typeof fragment.index === 'number' ? fragment.index : fragment
      const call = calls.get(index) ?? { name: '', rawArgs: '' }
      calls.set(index, call)
      const { name, arguments: args } = asRecord(fragment.function)
      call.id = asText(fragment.id) || call.id
      call.name += asText(name)
      call.rawArgs += args && typeof args === 'object' ? JSON.stringify(args) : asText(args)
    }
  }
  return [...calls.values()]
}
