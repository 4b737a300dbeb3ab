import Anthropic from '@anthropic-ai/sdk'
import type {
  BetaMessage,
  BetaMessageParam,
  BetaToolResultBlockParam,
  BetaToolUseBlock,
} from '@anthropic-ai/sdk/resources/beta/messages/messages'
import type { AgentError } from '../../../messages/agent.ts'
import { messageOf } from '../../util/errors.ts'
import { imageData } from '../images.ts'
import { claudeKey } from '../keys.ts'
import { MAX_STEPS, STEP_LIMIT_MESSAGE, STOPPED_BY_USER, SYSTEM_PROMPT, tabLine } from '../prompt.ts'
import type { Engine, Run } from '../sessions.ts'
import { checkInput, describeAction, TOOLS } from '../tools/catalogue.ts'
import { runTool } from '../tools/runTool.ts'
import { taskPage } from '../tools/selectedTab.ts'
import { errorInfo } from './errorInfo.ts'
import { type ClaudeModel, claudeModel } from './models.ts'

const NO_KEY = 'No API key is saved. Save one in Agent settings, or pick another engine there.'
const MAX_TOKENS = 64_000
const AGENT_EFFORT = 'high'
const FALLBACKS = { betas: ['server-side-fallback-2026-07-01'], fallbacks: 'default' as const }
const ORDINARY_ENDS: BetaMessage['stop_reason'][] = ['end_turn', 'stop_sequence', 'tool_use']

function taskMessage(text: string, images: string[]): BetaMessageParam {
  if (images.length === 0) return { role: 'user', content: text }
  const pictures = images.map(
    image =>
      ({
        type: 'image',
        source: { type: 'base64', media_type: 'image/png', data: imageData(image) },
      }) as const,
  )
  return { role: 'user', content: [...pictures, { type: 'text', text }] }
}

const failedResult = (id: string, reason: string): BetaToolResultBlockParam => ({
  type: 'tool_result',
  tool_use_id: id,
  is_error: true,
  content: reason,
})

/** The API refuses a conversation in which a call has no result. */
function closeDanglingToolUse(messages: BetaMessageParam[], reason: string): void {
  const last = messages.at(-1)
  if (last?.role !== 'assistant' || !Array.isArray(last.content)) return
  const content = last.content.flatMap(block =>
    block.type === 'tool_use' ? failedResult(block.id, reason) : [],
  )
  if (content.length > 0) messages.push({ role: 'user', content })
}

async function answerCall(
  run: Run,
  { id, name, input }: BetaToolUseBlock,
): Promise<BetaToolResultBlockParam> {
  const problem = TOOLS.some(tool => tool.name === name) ? checkInput(name, input) : `Unknown tool ${name}`
  if (problem) return failedResult(id, problem)
  run.emit({ kind: 'action', label: describeAction(name, input) })
  try {
    return { type: 'tool_result', tool_use_id: id, content: await runTool(run, name, input) }
  } catch (error) {
    return failedResult(id, messageOf(error))
  }
}

/** Why a reply can't stand in the conversation. */
function faultOf({ stop_reason }: BetaMessage, hasCalls: boolean, modelId: string): AgentError | undefined {
  if (stop_reason === 'refusal') {
    return { message: 'Claude declined this request.', detail: `stop_reason: refusal (model ${modelId})` }
  }
  if (stop_reason !== 'max_tokens' || !hasCalls) return undefined
  const message = 'The response was cut off before the action finished. Try a smaller step.'
  return { message, detail: 'stop_reason: max_tokens' }
}

/** What is wrong with the task's last reply. */
function faultOfEnd({ stop_reason }: BetaMessage, hasText: boolean, modelId: string): AgentError | undefined {
  const detail = `stop_reason: ${stop_reason}`
  if (stop_reason === 'max_tokens') {
    const message =
      'The answer was cut off because it got too long. Ask for a shorter answer or send "continue".'
    return { message, detail }
  }
  if (!ORDINARY_ENDS.includes(stop_reason)) return { message: 'Claude stopped before finishing.', detail }
  if (hasText) return undefined
  return { message: 'Claude finished without writing an answer.', detail: `${detail}, model ${modelId}` }
}

/** Gives what the user has to be told of the end, if anything. */
async function converse(
  run: Run,
  client: Anthropic,
  model: ClaudeModel,
  messages: BetaMessageParam[],
): Promise<AgentError | undefined> {
  const { signal, emit } = run
  let hasText = false
  const ask = () =>
    client.beta.messages
      .stream(
        {
          model: model.id,
          max_tokens: MAX_TOKENS,
          thinking: { type: 'adaptive', display: 'summarized' },
          output_config: { effort: AGENT_EFFORT },
          cache_control: { type: 'ephemeral' },
          system: SYSTEM_PROMPT,
          tools: TOOLS,
          messages,
          ...(model.fallbacks && FALLBACKS),
        },
        { signal },
      )
      .on('thinking', text => emit({ kind: 'thinking-delta', text }))
      .on('text', text => {
        hasText ||= text !== ''
        emit({ kind: 'text-delta', text })
      })
      .finalMessage()

  for (let step = 0; step < MAX_STEPS; step++) {
    const reply = await ask()
    const calls = reply.content.filter(block => block.type === 'tool_use')
    const fault = faultOf(reply, calls.length > 0, model.id)
    if (fault) return fault
    // A message without content would make every later request invalid.
    if (reply.content.length > 0) messages.push({ role: 'assistant', content: reply.content })
    if (reply.stop_reason === 'pause_turn') continue
    if (calls.length === 0) return faultOfEnd(reply, hasText, model.id)

    const results: BetaToolResultBlockParam[] = []
    for (const call of calls) if (!signal.aborted) results.push(await answerCall(run, call))
    if (signal.aborted) return undefined
    messages.push({ role: 'user', content: results })
    emit({ kind: 'step-end' })
  }
  return { message: STEP_LIMIT_MESSAGE }
}

/** Runs a task on the Claude API, with the user's own key. */
export const runAgent: Engine = async (run, text, images) => {
  const { session, signal, emit } = run
  const key = await claudeKey.read()
  if (signal.aborted) return
  if (!key) {
    emit({ kind: 'error', message: NO_KEY })
    return emit({ kind: 'need-key' })
  }

  const model = claudeModel()
  // Reasoning blocks belong to the model that wrote them.
  if (session.claudeModelId !== model.id) session.messages = []
  session.claudeModelId = model.id
  const { messages } = session
  run.begin()
  messages.push(taskMessage(tabLine(taskPage(session)) + text, images))
  try {
    const fault = await converse(run, new Anthropic({ apiKey: key, authToken: null }), model, messages)
    if (fault) emit({ kind: 'error', ...fault })
  } catch (error) {
    if (signal.aborted) return
    const info = errorInfo(error, model.id, key)
    console.error('agent error', info.detail)
    emit({ kind: 'error', ...info })
  } finally {
    closeDanglingToolUse(messages, signal.aborted ? STOPPED_BY_USER : 'The action did not run.')
  }
}
