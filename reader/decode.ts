const BYTE_ORDER_MARKS = { 'utf-8': [0xef, 0xbb, 0xbf], 'utf-16le': [0xff, 0xfe], 'utf-16be': [0xfe, 0xff] }
/** Far beyond the 1024 bytes that HTML allows: many pages name it later, and the engine reads them all the same. */
const HEAD_SIZE = 2 ** 16

const charsetIn = (text: string) => /charset\s*=\s*["']?\s*([\w:.-]+)/i.exec(text)?.[1]

const markedCharset = (bytes: Uint8Array) =>
  Object.entries(BYTE_ORDER_MARKS).find(([, mark]) => mark.every((byte, at) => bytes[at] === byte))?.[0]

function metaCharset(bytes: Uint8Array): string | undefined {
  const head = new TextDecoder('latin1').decode(bytes.subarray(0, HEAD_SIZE)).replace(/<!--.*?(-->|$)/gs, '')
  const declares = (tag: string) =>
    /\shttp-equiv\s*=\s*["']?content-type/i.test(tag) ||
    /\scharset\s*=/i.test(tag.replace(/"[^"]*"|'[^']*'/g, ''))
  const tag = head.match(/<meta\s[^<>]*>/gi)?.find(declares)
  const charset = tag && charsetIn(tag)
  // What could be read byte by byte is not in UTF-16, whatever it says.
  return charset && /^utf-16/i.test(charset) ? 'utf-8' : charset
}

/** The text of a page. Fails for a character set that nobody knows. */
export function decodePage(bytes: Uint8Array, contentType: string): string {
  const charset = markedCharset(bytes) ?? charsetIn(contentType) ?? metaCharset(bytes) ?? 'utf-8'
  return new TextDecoder(charset).decode(bytes)
}
