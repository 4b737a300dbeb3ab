import type { Protocol } from 'devtools-protocol'
import { WORLD } from '../inPage/wire.ts'
import { evaluate } from '../protocol/evaluate.ts'
import type { Guest } from './guest.ts'

const LIMIT = 60_000

const isDisposition = ({ name }: Protocol.Fetch.HeaderEntry) => /^content-disposition$/i.test(name)

/** Fetches a file with the cookies of the page, which stays as it is. It then takes the road of every download. */
export async function download(guest: Guest, url: string): Promise<void> {
  if (/^(data|blob):/i.test(url)) await clickLink(guest, url)
  else await loadAsAttachment(guest, url)
}

async function clickLink({ session, targetId }: Guest, url: string): Promise<void> {
  const { executionContextId } = await session.send('Page.createIsolatedWorld', {
    frameId: targetId,
    worldName: WORLD,
  })
  await evaluate(session, {
    contextId: executionContextId,
    userGesture: true,
    expression: `Object.assign(document.createElement('a'), { href: ${JSON.stringify(url)}, download: '' }).click()`,
  })
}

/** An answer that says it is an attachment is stored in place of being shown. */
async function loadAsAttachment({ session }: Guest, url: string): Promise<void> {
  const stop = session.on(
    'Fetch.requestPaused',
    ({ requestId, responseStatusCode, responseHeaders = [] }) => {
      const isNamed = responseHeaders.some(header => isDisposition(header) && /filename/i.test(header.value))
      const value = isNamed
        ? responseHeaders.find(isDisposition)!.value.replace(/^[^;]*/, 'attachment')
        : 'attachment'
      session.tell('Fetch.continueResponse', {
        requestId,
        responseCode: responseStatusCode,
        responseHeaders: [
          ...responseHeaders.filter(header => !isDisposition(header)),
          { name: 'Content-Disposition', value },
        ],
      })
    },
  )
  try {
    await session.send('Fetch.enable', {
      patterns: [{ urlPattern: '*', resourceType: 'Document', requestStage: 'Response' }],
    })
    await session.send('Page.navigate', { url }, LIMIT)
  } finally {
    stop()
    await session.send('Fetch.disable')
  }
}
