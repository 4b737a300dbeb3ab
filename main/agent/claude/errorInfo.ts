import { APIConnectionError, APIError } from '@anthropic-ai/sdk'
import type { AgentError } from '../../../messages/agent.ts'
import { messageOf } from '../../util/errors.ts'
import { withoutKey } from '../failures.ts'

function explain(error: APIError, modelId: string): AgentError {
  const { status = 0 } = error
  if (status === 401)
    return { message: 'The API key was rejected. Check it and save it again.', fix: 'settings' }
  if (status === 403) {
    const message = `This API key does not have access to ${modelId}. Pick another model in Agent settings.`
    return { message, fix: 'settings' }
  }
  if (status === 429)
    return { message: 'The Claude API is rate limiting this key. Wait a minute and try again.' }
  if (status === 400) return { message: 'The Claude API rejected the request.' }
  if (error instanceof APIConnectionError) {
    return { message: 'Could not reach the Claude API. Check your internet connection.' }
  }
  if (status === 529 || /overloaded/i.test(error.message)) {
    return { message: 'Claude is overloaded right now. Try again in a minute.' }
  }
  if (status >= 500) return { message: 'The Claude API had a problem on its side. Try again in a minute.' }
  return { message: 'The Claude API returned an error.' }
}

/** What the user is told of a failed request. */
export function errorInfo(error: unknown, modelId: string, key: string): AgentError {
  const raw = withoutKey(messageOf(error), key)
  if (!(error instanceof APIError))
    return { message: 'Something went wrong while the agent was working.', detail: raw }
  return { ...explain(error, modelId), detail: error.status ? `HTTP ${error.status}: ${raw}` : raw }
}
