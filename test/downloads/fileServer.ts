import { randomBytes } from 'node:crypto'
import { createServer, type ServerResponse } from 'node:http'
import { listen } from '../support/listen.ts'

export const CONTENT = randomBytes(2 * 1024 * 1024)
const HALF = CONTENT.length / 2

export const PICTURE = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==',
  'base64',
)

const PAGE = `<!doctype html><title>Files</title><script>
  const save = (href, download = '') => Object.assign(document.createElement('a'), { href, download }).click()
</script><a id="gone" href="/gone">Gone</a> <a id="refused" href="http://127.0.0.1:2/x">Refused</a>
<a id="members" href="/moved/members/saved.bin">Members</a> <a id="wanted" href="/small/wanted.txt">Wanted</a>
<a id="late" href="/late/late.txt">Late</a> <a id="later" href="/late/later.txt" download>Later</a>`

/**
 * Sends real transfers. The first part of a path says how, the last is the file's name: "/slow/a.bin" stops half way
 * until `release`, "/endless/…" does so without a size, "/late/…" begins only then, "/members/…" needs the page's
 * cookie.
 */
export async function openFileServer() {
  const held = new Set<ServerResponse>()
  const state = { isBroken: false }

  const server = createServer(({ url = '', headers }, response) => {
    const [, kind, ...rest] = url.split('/')
    const name = decodeURIComponent(rest.at(-1) ?? '')
    const attachment = { 'Content-Disposition': `attachment; filename="${name}"` }
    const whole = { ...attachment, 'Content-Type': 'application/zip', 'Content-Length': CONTENT.length }
    const wait = () => held.add(response.on('close', () => held.delete(response)))
    const hold = () => {
      response.write(CONTENT.subarray(0, HALF))
      wait()
    }
    const answers: Record<string, () => unknown> = {
      page: () =>
        response
          .writeHead(200, { 'Content-Type': 'text/html', 'Set-Cookie': 'member=1; Path=/; SameSite=Strict' })
          .end(PAGE),
      small: () => response.writeHead(200, attachment).end('small'),
      slow: () => response.writeHead(200, whole) && hold(),
      endless: () => response.writeHead(200, { ...attachment, 'Content-Type': 'application/zip' }) && hold(),
      late: () => response.setHeader('Content-Disposition', attachment['Content-Disposition']) && wait(),
      members() {
        if (headers.cookie !== 'member=1') response.writeHead(403).end('Members only')
        else if (state.isBroken) response.destroy()
        else response.writeHead(200, whole) && hold()
      },
      moved: () => response.writeHead(302, { Location: `/${rest.join('/')}` }).end(),
      picture: () => response.writeHead(200, { 'Content-Type': 'image/png' }).end(PICTURE),
      pdf: () => response.writeHead(200, { 'Content-Type': 'Application/PDF; q=1' }).end('%PDF-1.4'),
      attached: () =>
        response.writeHead(200, { ...attachment, 'Content-Type': 'application/pdf' }).end('%PDF-1.4'),
    }
    const answer = answers[kind ?? ''] ?? (() => response.writeHead(404).end('Nothing here'))
    answer()
  })
  const { port, close } = await listen(server)

  return {
    address: `http://127.0.0.1:${port}`,
    /** How many transfers stand half way. */
    running: () => held.size,
    release() {
      for (const response of held) response.end(CONTENT.subarray(HALF))
    },
    /** Cuts off what runs, and every further try until it is mended. */
    setBroken(isBroken: boolean) {
      state.isBroken = isBroken
      if (isBroken) for (const response of held) response.destroy()
    },
    close,
  }
}
