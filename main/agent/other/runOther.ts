import type { AgentError, OtherConfig } from '../../../messages/agent.ts'
import { messageOf } from '../../util/errors.ts'
import { isTimeout, withoutKey } from '../failures.ts'
import { imageData } from '../images.ts'
import { otherKey } from '../keys.ts'
import { MAX_STEPS, STEP_LIMIT_MESSAGE, STOPPED_BY_USER, tabLine } from '../prompt.ts'
import type { Engine, Run } from '../sessions.ts'
import { checkInput, describeAction, TOOLS, type ToolOutput } from '../tools/catalogue.ts'
import { runTool } from '../tools/runTool.ts'
import { taskPage } from '../tools/selectedTab.ts'
import { findPreset, getOtherConfig } from './otherConfig.ts'
import { cannotUseTools, ollamaCapabilities, privateBlocks } from './server.ts'
import { type OtherModel, otherTurn, type TurnCall } from './turn.ts'
import { type OtherImage, type OtherMessage, splitToolOutput } from './wire.ts'

const NO_MODEL = 'Choose a model first: open Agent settings, pick "Ollama / other AI" and select a model.'
const NO_VISION =
  'This model cannot see images, so the attached screenshots were not sent. Turn on "Model can see images" in Agent settings if it can.'

const whereIs = ({ model, baseUrl }: OtherConfig) => `model ${model} at ${baseUrl}`

/** Gives whether the model is sent images. Fails for one that is known to have no tools. */
async function examineModel(config: OtherConfig, signal: AbortSignal): Promise<boolean> {
  const can =
    config.provider === 'ollama' ? await ollamaCapabilities(config, config.model, signal) : undefined
  if (can && !can.includes('tools')) throw new Error(cannotUseTools(config.model, ' (ollama pull qwen3:8b)'))
  if (config.vision !== 'auto') return config.vision === 'on'
  return can?.includes('vision') ?? findPreset(config.preset)?.vision ?? false
}

/** Whatever is wrong with a call is its result, so that a small model can correct itself. */
async function answerCall(
  run: Run,
  { tools }: OtherModel,
  { name, args, badArgs }: TurnCall,
): Promise<ToolOutput> {
  if (run.signal.aborted) return STOPPED_BY_USER
  const names = tools.map(tool => tool.name)
  if (!names.includes(name)) return `Unknown tool "${name}". Use one of: ${names.join(', ')}`
  if (badArgs) return `The arguments were not valid JSON. Call ${name} again with a JSON object.`
  const problem = checkInput(name, args)
  if (problem) return problem
  run.emit({ kind: 'action', label: describeAction(name, args) })
  return runTool(run, name, args).catch(error => `Error: ${messageOf(error)}`)
}

/** Gives what the user has to be told of the end, if anything. */
async function converse(
  run: Run,
  model: OtherModel,
  history: OtherMessage[],
): Promise<AgentError | undefined> {
  let hasText = false
  for (let step = 0; step < MAX_STEPS; step++) {
    const { text, calls } = await otherTurn(run, model, history)
    if (run.signal.aborted) return undefined
    const toolCalls = calls.length > 0 ? calls.map(({ id, name, args }) => ({ id, name, args })) : undefined
    // Servers refuse a conversation in which the model has said nothing.
    if (text || toolCalls) history.push({ role: 'assistant', content: text, toolCalls })
    run.emit({ kind: 'step-end' })
    hasText ||= text.trim() !== ''
    if (calls.length === 0) {
      const detail = `${whereIs(model.config)} returned an empty reply`
      return hasText
        ? undefined
        : { message: 'The model finished without writing an answer.', detail, fix: 'settings' }
    }

    const images: OtherImage[] = []
    for (const call of calls) {
      const output = splitToolOutput(await answerCall(run, model, call))
      history.push({ role: 'tool', toolCallId: call.id, toolName: call.name, content: output.text })
      images.push(...output.images)
    }
    if (run.signal.aborted) return undefined
    if (images.length > 0) history.push({ role: 'user', content: 'Screenshot of the current tab:', images })
  }
  return { message: STEP_LIMIT_MESSAGE }
}

/** Runs a task on Ollama or an OpenAI-compatible server. */
export const runOther: Engine = async (run, text, attached) => {
  const { session, signal, emit } = run
  const config = getOtherConfig()
  const refusal = privateBlocks(config)
  if (refusal) return emit({ kind: 'error', message: refusal })
  if (!config.model) {
    emit({ kind: 'error', message: NO_MODEL })
    return emit({ kind: 'need-key' })
  }

  const signature = [config.provider, config.baseUrl, config.model].join('|')
  if (session.otherSig !== signature) session.otherMessages = []
  session.otherSig = signature
  const history = session.otherMessages
  run.begin()
  const key = await otherKey.read()
  try {
    const hasVision = await examineModel(config, signal)
    if (signal.aborted) return
    if (attached.length > 0 && !hasVision) emit({ kind: 'error', message: NO_VISION })
    const images = hasVision ? attached.map(image => ({ mime: 'image/png', data: imageData(image) })) : []
    history.push({ role: 'user', content: tabLine(taskPage(session)) + text, images })
    const tools = TOOLS.filter(({ name }) => hasVision || name !== 'screenshot')
    const fault = await converse(run, { config, key, tools }, history)
    if (fault) emit({ kind: 'error', ...fault })
  } catch (error) {
    if (signal.aborted) return
    const reason = withoutKey(messageOf(error), key)
    console.error('agent (other engine) error', reason)
    emit({
      kind: 'error',
      title: 'The AI could not answer',
      message: isTimeout(error) ? 'The AI server did not answer in time.' : reason,
      detail: `${whereIs(config)}: ${reason}`,
      fix: 'settings',
    })
  }
}
