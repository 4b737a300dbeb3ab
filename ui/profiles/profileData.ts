import { COLORS, DEFAULT_COLOR } from '../../ext/profiles/colors.ts'
import type { Outcome } from '../../messages/define.ts'
import type { CurrentProfile, ProfilesAnswer } from '../../messages/profiles.ts'
import { ipc, startRecord } from '../util/ipc.ts'

const FALLBACK_PROFILE: CurrentProfile = {
  id: 'default',
  name: 'Main',
  color: DEFAULT_COLOR,
  avatar: null,
  email: null,
  createdAt: '',
  isDefault: true,
  isGuest: false,
}

const first = startRecord.profile ?? FALLBACK_PROFILE
const listeners = new Set<() => void>()
let lastLoad = 0
let shownLoad = 0

/** The last word of the main process on the profiles. */
export let data: ProfilesAnswer = { current: first, profiles: [first], colors: [...COLORS], avatars: [] }

function take(answer: ProfilesAnswer): void {
  data = answer
  for (const listener of listeners) listener()
}

/** Called after every load, in the order of asking. */
export function onLoad(listener: () => void): void {
  listeners.add(listener)
}

export async function load(): Promise<void> {
  const own = ++lastLoad
  try {
    const answer = await ipc.invoke('profiles:get')
    // A slow answer must not bring back what has been changed since.
    if (own < shownLoad) return
    shownLoad = own
    take({ ...answer, profiles: answer.profiles.length > 0 ? answer.profiles : [answer.current] })
  } catch (error) {
    console.warn('[profiles] The list could not be loaded:', error)
    take(data)
  }
}

/** Shows a colour before the main process has stored it. */
export function previewColor(color: string): void {
  shownLoad = ++lastLoad
  take({ ...data, current: { ...data.current, color } })
}

/** The answer to a request; one that could not be put becomes a refusal like any other. */
export const answerTo = <Success>(request: Promise<Outcome<Success>>): Promise<Outcome<Success>> =>
  request.catch(error => {
    console.warn('[profiles]', error)
    return { ok: false, error: 'Profiles are not available right now.' }
  })
