import type { Protocol } from 'devtools-protocol'
import { swallow } from '../debug.ts'
import { WORLD } from '../inPage/wire.ts'
import { evaluateIsolated } from '../protocol/evaluate.ts'
import type { Session } from '../protocol/session.ts'
import { redirectOf } from '../responses.ts'
import { withinLimit } from '../timeLimit.ts'
import { type Guest, isFirstPage } from './guest.ts'
import { navigate } from './history.ts'

const LIMIT = 60_000
const WITHOUT_CONTENT = [204, 205]
const NO_FILE = 'This address gives no file.'

type Paused = Protocol.Fetch.RequestPausedEvent

const isDisposition = ({ name }: Protocol.Fetch.HeaderEntry) => /^content-disposition$/i.test(name)

/** Such an address has a meaning only in the page that made it. */
export const isMadeInPage = (url: string): boolean => /^(data|blob):/i.test(url)

export async function clickDownloadLink({ session, targetId: frameId }: Guest, url: string): Promise<void> {
  const link = `document.createElementNS('http://www.w3.org/1999/xhtml', 'a')`
  const expression = `Object.assign(${link}, { href: ${JSON.stringify(url)}, download: '' }).click()`
  await evaluateIsolated(session, { frameId, worldName: WORLD }, { expression, userGesture: true })
}

/** From now on the answer to each load of the page waits in "Fetch.requestPaused". */
export const catchAnswers = (session: Session): Promise<unknown> =>
  Promise.all([
    // The answer of a site's service worker would pass unseen.
    session.send('Network.enable'),
    session.send('Network.setBypassServiceWorker', { bypass: true }),
    session.send('Fetch.enable', {
      patterns: [{ urlPattern: '*', resourceType: 'Document', requestStage: 'Response' }],
    }),
  ])

/**
 * Follows redirects only within the host of an address. A load that the browser begins carries even a site's strict
 * cookies, also after a redirect: a page that can bring one about must not be able to aim it at another site.
 */
export const withinHostOf =
  (url: string) =>
  (target: string): boolean =>
    URL.canParse(url) && new URL(target).hostname === new URL(url).hostname

function asAttachment(headers: Protocol.Fetch.HeaderEntry[]): Protocol.Fetch.HeaderEntry[] {
  const named = headers.find(header => isDisposition(header) && /filename/i.test(header.value))
  const value = `attachment; ${named?.value.replace(/^[^;=]*;/, '') ?? ''}`
  return [...headers.filter(header => !isDisposition(header)), { name: 'Content-Disposition', value }]
}

function faultOf(paused: Paused, mayFollow?: (url: string) => boolean): string | undefined {
  const { responseStatusCode: status, request } = paused
  if (status === undefined) return 'The server could not be reached.'
  const movedTo = redirectOf(paused)
  if (movedTo !== undefined) {
    const isAllowed = URL.canParse(movedTo, request.url) && mayFollow?.(new URL(movedTo, request.url).href)
    return isAllowed === false ? 'The server redirected to an address that is not allowed.' : undefined
  }
  return status >= 300 || WITHOUT_CONTENT.includes(status) ? `The server answered ${status}.` : undefined
}

/**
 * Loads an address in a page that nobody sees, and calls the answer an attachment, which is stored in place of being
 * shown. Settles when the download has begun; fails with a sentence for the user.
 */
export async function loadAsAttachment(
  guest: Guest,
  url: string,
  mayFollow?: (url: string) => boolean,
): Promise<void> {
  if (!/^(https?|file|zuli):/i.test(url)) throw new Error(NO_FILE)
  const { session } = guest
  const outcome = catchAnswers(session).then(
    () =>
      new Promise<string | undefined>(settle => {
        session.on('Fetch.requestPaused', paused => {
          const { requestId, responseStatusCode: responseCode, responseHeaders = [] } = paused
          const fault = faultOf(paused, mayFollow)
          if (fault) {
            settle(fault)
            session.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
          } else if (redirectOf(paused) !== undefined) session.tell('Fetch.continueRequest', { requestId })
          else {
            const changed = { responseCode, responseHeaders: asAttachment(responseHeaders) }
            session.tell('Fetch.continueResponse', { requestId, ...changed })
          }
        })
        session.on('Page.downloadWillBegin', () => settle(undefined))
        session.on(
          'Page.frameNavigated',
          ({ frame }) => isFirstPage(frame.url + frame.urlFragment) || settle(NO_FILE),
        )
        session.onEnd(() => settle('The window was closed.'))
        navigate(guest, url)
          .catch(swallow)
          .then(hasBegun => hasBegun || settle(NO_FILE))
      }),
  )
  const fault = await withinLimit(outcome, LIMIT, 'The server did not answer in time.')
  if (fault) throw new Error(fault)
}
