/** One file of a page's snapshot. */
interface Part {
  type: string
  location: string
  body: Buffer
}

const REFERENCES = /\s(src|poster|data|background|href|xlink:href)="([^"]+)"/gi
/** Elsewhere `href` leads to another page. */
const LINKS_TO_FILE = new Set(['link', 'image', 'use', 'feimage'])
const TAGS = /<([a-z][\w:-]*)((?:\s+[^\s=>"]+(?:="[^"]*")?)+)/gi
const ENTITIES: Record<string, string> = { '&amp;': '&', '&quot;': '"', '&lt;': '<', '&gt;': '>' }

const fromMarkup = (text: string) => text.replace(/&(?:amp|quot|lt|gt);/g, entity => ENTITIES[entity]!)

function decode(body: string, encoding: string): Buffer {
  if (encoding === 'base64') return Buffer.from(body, 'base64')
  if (encoding !== 'quoted-printable') return Buffer.from(body)
  const bytes = body
    .replace(/=\r?\n/g, '')
    .replace(/=([0-9A-F]{2})/gi, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)))
  return Buffer.from(bytes, 'latin1')
}

function readPart(text: string): Part[] {
  const [head = '', ...rest] = text.replace(/^\r?\n|\r?\n$/g, '').split(/\r?\n\r?\n/)
  const headers = new Map(
    head.split(/\r?\n(?!\s)/).map(line => {
      const colon = line.indexOf(':')
      return [line.slice(0, colon).toLowerCase(), line.slice(colon + 1).trim()] as const
    }),
  )
  const type = headers.get('content-type')
  if (!type) return []
  const body = decode(rest.join('\r\n\r\n'), headers.get('content-transfer-encoding') ?? '')
  const location = headers.get('content-location') ?? ''
  const id = headers.get('content-id')?.replace(/^<(.*)>$/, 'cid:$1')
  // Frames are called by their id, all else by its address.
  return [{ type, location, body }, ...(id ? [{ type, location: id, body }] : [])]
}

function readParts(snapshot: string): Part[] {
  const boundary = /boundary="([^"]+)"/.exec(snapshot)?.[1]
  if (!boundary) throw new Error('The engine gave a snapshot that cannot be read')
  const [, ...parts] = snapshot.split(`--${boundary}`)
  return parts.flatMap(readPart)
}

/** Makes one HTML page of a snapshot in the engine's format: each file that it needs goes where it is named. */
export function toSinglePage(snapshot: string): string {
  const parts = readParts(snapshot)
  const [page] = parts
  if (!page) throw new Error('The engine gave an empty snapshot')
  const files = new Map(parts.map(part => [part.location, part]))
  const done = new Map<string, string>()

  function inline(reference: string, base: string): string | undefined {
    const address = URL.canParse(reference, base) ? new URL(reference, base).href : reference
    const file = files.get(address)
    if (!file) return undefined
    const known = done.get(address)
    if (known !== undefined) return known
    // A style sheet may ask for itself.
    done.set(address, 'data:,')
    const body = file.type.startsWith('text/') ? Buffer.from(complete(file)) : file.body
    const type = file.type.startsWith('text/') ? `${file.type};charset=utf-8` : file.type
    const data = `data:${type};base64,${body.toString('base64')}`
    done.set(address, data)
    return data
  }

  function complete({ type, location, body }: Part): string {
    // The styles that stand in the page itself have no address.
    const base = location.startsWith('cid:') ? page!.location : location
    const text = body.toString()
    if (type === 'text/css') return completeStyles(text, base, '"')
    if (type !== 'text/html') return text
    return text.replace(TAGS, (tag, name: string) => {
      const completed = tag.replace(REFERENCES, (attribute, key: string, value: string) => {
        if (/href$/i.test(key) && !LINKS_TO_FILE.has(name.toLowerCase())) return attribute
        const data = inline(fromMarkup(value), base)
        return data ? ` ${key}="${data}"` : attribute
      })
      return completeStyles(completed, base, '&quot;')
    })
  }

  const completeStyles = (text: string, base: string, quote: string) =>
    text.replace(new RegExp(`url\\(${quote}(.*?)${quote}\\)`, 'g'), (whole, reference: string) => {
      const data = inline(fromMarkup(reference), base)
      return data ? `url(${quote}${data}${quote})` : whole
    })

  return complete(page)
}
