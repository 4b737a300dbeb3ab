import type { UiActions, UiRequest } from '../../messages/agent.ts'
import { withinLimit } from '../../platform/timeLimit.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'

const LIMIT = 8000

/** Has a window do something with its tabs. Null when it failed there. */
export async function uiRequest<Action extends keyof UiActions>(
  window: NativeWindow,
  action: Action,
  data: UiActions[Action]['data'],
): Promise<UiActions[Action]['result'] | null> {
  if (window.isClosed) throw new Error('The browser window was closed.')
  const result = await withinLimit(window.ask('agent:ui-request', { action, data } as UiRequest), LIMIT)
  if (result === undefined) throw new Error('The browser window did not respond.')
  return result as UiActions[Action]['result'] | null
}
