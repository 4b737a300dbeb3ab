import type { Protocol } from 'devtools-protocol'
import type { DocumentEnd } from '../../messages/viewers.ts'
import { swallow } from '../debug.ts'
import { fromEngineAddress } from '../internalPages.ts'
import { headerOf, targetOf } from '../responses.ts'
import { LoadError } from '../services/resourceLoader.ts'
import { withinLimit } from '../timeLimit.ts'
import { catchAnswers, withinHostOf } from './download.ts'
import type { Guest } from './guest.ts'
import { navigate } from './history.ts'

type Paused = Protocol.Fetch.RequestPausedEvent

/** For the beginning of the answer, and for each piece of it. */
const LIMIT = 60_000
const PIECE_SIZE = 2 ** 19

/** Takes a piece in Base64, as the engine gives it; the next one waits for it. A failure ends the load. */
export type TakePiece = (piece: string) => Promise<void>

/** The last answer on the way to an address, held back before the page gets it. */
function holdAnswer(guest: Guest, url: string, staysOnHost: boolean): Promise<Paused> {
  const { session } = guest
  return new Promise((resolve, reject) => {
    const fail = () => reject(new LoadError('network'))
    session.on('Fetch.requestPaused', paused => {
      const target = targetOf(paused)
      if (paused.responseStatusCode === undefined) fail()
      else if (!target || (staysOnHost && !withinHostOf(url)(target))) resolve(paused)
      else session.tell('Fetch.continueRequest', { requestId: paused.requestId })
    })
    // A load whose answer is held back does not end.
    navigate(guest, url).catch(swallow).then(fail)
  })
}

/**
 * Reads what a tab would get at an address, whatever the status, in a page that nobody sees and that never shows it.
 * Only such a load is sent all of a site's cookies.
 */
export async function readDocument(
  guest: Guest,
  url: string,
  take: TakePiece,
  staysOnHost: boolean,
): Promise<DocumentEnd> {
  const { session } = guest
  await catchAnswers(session)
  const answer = await withinLimit(holdAnswer(guest, url, staysOnHost), LIMIT)
  if (!answer) throw new LoadError('time')
  const { requestId, request, responseHeaders = [] } = answer
  try {
    const movedTo = targetOf(answer)
    if (movedTo) return { movedTo }
    const { stream } = await session.send('Fetch.takeResponseBodyAsStream', { requestId })
    for (;;) {
      const { data, base64Encoded, eof } = await session.send(
        'IO.read',
        { handle: stream, size: PIECE_SIZE },
        LIMIT,
      )
      if (data) await take(base64Encoded ? data : Buffer.from(data).toString('base64'))
      if (eof) break
    }
  } finally {
    session.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
  }
  const contentType = headerOf(responseHeaders, 'content-type') ?? ''
  return { head: { url: fromEngineAddress(request.url), contentType } }
}
