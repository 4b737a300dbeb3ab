import { hostAndPortOf } from '../../ext/addresses.ts'
import type { AppPageState } from '../../messages/appWindow.ts'
import type { PermissionDetails } from '../../messages/sites/permissions.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import type { PermissionRequest } from '../../platform/pages/questions.ts'
import { sitePermissions } from '../sites/permissions.ts'
import { outwaitTyping } from '../windows/attention.ts'

type Answer = (isAllowed: boolean) => void

interface Prompt extends NonNullable<AppPageState['perm']> {
  permission: string
  details: PermissionDetails
  /** It takes the keyboard, and waits until nobody is typing. */
  isDue: boolean
  answer: Answer
}

function whatFor({ mediaTypes = [] }: PermissionDetails): string {
  const [hasVideo, hasAudio] = [mediaTypes.includes('video'), mediaTypes.includes('audio')]
  if (hasVideo === hasAudio) return `use your camera ${hasVideo ? 'and' : 'or'} microphone`
  return hasVideo ? 'use your camera' : 'use your microphone'
}

const WANTS: Partial<Record<string, (details: PermissionDetails) => string>> = {
  media: whatFor,
  notifications: () => 'show notifications',
  pointerLock: () => 'lock your mouse pointer',
}

let lastId = 0

export type PermissionPrompts = ReturnType<typeof queuePermissions>

/** What an app's page asks to use. The bar above it shows one question after the other. */
export function queuePermissions(page: PageView, onChange: () => void, onAnswered: () => void) {
  let prompts: Prompt[] = []

  function end(prompt: Prompt, isAllowed: boolean): void {
    if (!prompts.includes(prompt)) return
    prompts = prompts.filter(each => each !== prompt)
    prompt.answer(isAllowed)
    onChange()
    if (prompts.length === 0) onAnswered()
  }

  const refuseAll = () => {
    for (const prompt of prompts) end(prompt, false)
  }
  page.on('document-gone', refuseAll).on('destroyed', refuseAll)

  return {
    get shown(): AppPageState['perm'] {
      const first = prompts.find(({ isDue }) => isDue)
      return first ? { id: first.id, host: first.host, what: first.what } : null
    },

    /** `isCovered`: the user has allowed it before. */
    async ask(
      { permission, details, signal }: PermissionRequest,
      answer: Answer,
      isCovered: boolean,
    ): Promise<void> {
      const { requestingUrl } = details
      const host = hostAndPortOf(requestingUrl)
      const what = WANTS[permission]?.(details)
      const isAsked = prompts.some(prompt => prompt.host === host && prompt.permission === permission)
      if (isCovered || !host || !what || isAsked) {
        answer(isCovered)
        return
      }
      const prompt: Prompt = { id: ++lastId, host, what, permission, details, isDue: false, answer }
      prompts.push(prompt)
      signal.addEventListener('abort', () => end(prompt, false))
      if (page.window) await outwaitTyping(page.window)
      prompt.isDue = true
      onChange()
    },

    /** Only what is allowed is remembered. */
    answer(id: number, isAllowed: boolean): void {
      const prompt = prompts.find(each => each.id === id)
      if (!prompt) return
      const { permission, details } = prompt
      if (isAllowed) sitePermissions.rememberGrant(page, details.requestingUrl, permission, details)
      end(prompt, isAllowed)
    },
  }
}
