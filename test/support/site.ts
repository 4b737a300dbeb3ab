import { createServer } from 'node:http'
import { listen } from './listen.ts'

export interface Site {
  /** "http://127.0.0.1:PORT" */
  address: string
  close(): void
}

/**
 * Serves pages by their names, and files to download under names that end with ".zip". "OTHER" in a page is the address
 * of the same pages on another site.
 */
export async function openSite(pages: Readonly<Record<string, string>>, atPort = 0): Promise<Site> {
  const server = createServer((request, response) => {
    const name = request.url?.slice(1) ?? ''
    const isDrawing = name.endsWith('.svg')
    response.setHeader('Content-Type', isDrawing ? 'image/svg+xml' : 'text/html')
    if (name.endsWith('.zip')) response.setHeader('Content-Disposition', 'attachment')
    const head = isDrawing ? '' : `<!doctype html><title>${name}</title>`
    response.end(head + (pages[name] ?? '').replaceAll('OTHER', `http://localhost:${port}`))
  })
  const { port, close } = await listen(server, atPort)
  return {
    address: `http://127.0.0.1:${port}`,
    close,
  }
}

/** Its page comes only with `answer`. With `answersAtOnce` all that waits is the text. */
export async function openSlowSite(answersAtOnce = false) {
  let answer = () => {}
  const mayAnswer = new Promise<void>(resolve => {
    answer = resolve
  })
  const { port, close } = await listen(
    createServer(async (_request, response) => {
      response.setHeader('Content-Type', 'text/html')
      if (answersAtOnce) response.flushHeaders()
      await mayAnswer
      response.end(`<title>slow</title><input id="field">`)
    }),
  )
  return { address: `127.0.0.1:${port}`, answer, close }
}
