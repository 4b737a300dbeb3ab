import type { Line } from '../../../platform/extensions/line.ts'
import { recordsOf, textsOf } from '../../../platform/extensions/manifest.ts'
import { matches } from '../../../platform/extensions/shared/matchPatterns.ts'
import type { RequestListener } from '../../../platform/extensions/shared/wire.ts'
import type { HeaderList } from '../../../platform/requests.ts'
import { withinLimit } from '../../../platform/timeLimit.ts'
import { asRecord } from '../../util/json.ts'
import { hasPermission } from '../api/access.ts'
import { pick } from '../api/caller.ts'
import { type Extension, extensions, perExtension } from '../extension.ts'
import { textOr } from '../manifest.ts'
import { type Decision, mayTouch, type RequestDetails } from './request.ts'

interface Listener {
  ext: Extension
  line: Line
  id: number
  urls: string[]
  types: string[]
  tabId: unknown
  extra: string[]
}

const ANSWER_LIMIT = 5000
/** The extension may have to ask the user, or another program. */
const SIGN_IN_LIMIT = 60_000
const LATE = Symbol('late')

/** By event, and then by line. Those of a worker stay when it stops, until the next one has its own. */
const listenersOf = perExtension(() => new Map<string, Map<Line | 'worker', Listener[]>>())
/** Those that owe an answer for too long. Nobody waits for them until they have given it. */
const hanging = new WeakSet<Line>()

export function setRequestListeners(
  ext: Extension,
  line: Line,
  event: string,
  given: RequestListener[],
): void {
  const byLine = listenersOf(ext).get(event) ?? new Map<Line | 'worker', Listener[]>()
  listenersOf(ext).set(event, byLine)
  const key = line.kind === 'worker' ? 'worker' : line
  if (key !== 'worker' && !byLine.has(key)) line.onEnd(() => byLine.delete(key))
  const listeners = recordsOf(given).map(({ id, filter, extra }) => {
    const { urls, types, tabId } = asRecord(filter)
    return {
      ext,
      line,
      id: Number(id),
      urls: textsOf(urls),
      types: textsOf(types),
      tabId,
      extra: textsOf(extra),
    }
  })
  byLine.set(key, listeners)
}

/** Those that want to hear of a request at this stage, and may. */
export function listenersFor(stage: string, request: RequestDetails): Listener[] {
  const wants = ({ urls, types, tabId }: Listener) =>
    (types.length === 0 || types.includes(request.type)) &&
    (tabId == null || tabId === request.tabId) &&
    (urls.length === 0 || matches(urls, request.url))
  return [...extensions.values()].flatMap(ext => {
    const wanting = [...(listenersOf(ext).get(`webRequest.${stage}`)?.values() ?? [])].flat().filter(wants)
    return wanting.length > 0 && hasPermission(ext, 'webRequest') && mayTouch(ext, request) ? wanting : []
  })
}

function mayBlock({ ext, extra }: Listener, stage: string): boolean {
  if (!extra.includes('blocking') && !extra.includes('asyncBlocking')) return false
  const isForSignIn = stage === 'onAuthRequired' && hasPermission(ext, 'webRequestAuthProvider')
  return isForSignIn || hasPermission(ext, 'webRequestBlocking')
}

async function ask({ line, id }: Listener, stage: string, details: object): Promise<unknown> {
  const answer = line.ask(`webRequest.${stage}`, details, id)
  if (stage === 'onAuthRequired') return withinLimit(answer, SIGN_IN_LIMIT)
  const result = await withinLimit(answer, ANSWER_LIMIT, LATE)
  if (result !== LATE) return result
  hanging.add(line)
  answer.then(() => hanging.delete(line))
  return undefined
}

const headersOf = (list: unknown): HeaderList | undefined =>
  Array.isArray(list)
    ? recordsOf(list).map(({ name, value }) => ({ name: String(name), value: textOr(value, '') }))
    : undefined

function credentialsOf(given: unknown): Decision['authCredentials'] {
  const { username, password } = asRecord(given)
  return typeof username === 'string' ? { username, password: textOr(password, '') } : undefined
}

/**
 * Tells the listeners of a stage, and gives what the blocking ones decide. Of `onDemand` each gets only what it has asked
 * for by name, with the headers as the one before has left them.
 */
export async function raise(
  stage: string,
  request: RequestDetails,
  more: object = {},
  onDemand: Partial<Record<'requestBody' | 'requestHeaders' | 'responseHeaders', unknown>> = {},
): Promise<Decision> {
  const event = `webRequest.${stage}`
  const decision: Decision = {}
  const offered = { ...onDemand }
  const headerName = (['requestHeaders', 'responseHeaders'] as const).find(name => name in offered)
  for (const listener of listenersFor(stage, request)) {
    const { ext, line, id, extra } = listener
    const details = { ...request, timeStamp: Date.now(), ...more, ...pick(offered, extra) }
    if (hanging.has(line)) continue
    if (!line.isOpen) ext.wake().then(worker => worker?.tell(event, details, id))
    else if (!mayBlock(listener, stage)) line.tell(event, details, id)
    else {
      const answer = asRecord(await ask(listener, stage, details))
      if (answer.cancel === true) return { cancel: true }
      const authCredentials = credentialsOf(answer.authCredentials)
      if (authCredentials) return { authCredentials }
      if (typeof answer.redirectUrl === 'string')
        Object.assign(decision, { redirectUrl: answer.redirectUrl, by: ext })
      const headers = headerName && headersOf(answer[headerName])
      if (headers) offered[headerName] = decision.headers = headers
    }
  }
  return decision
}
