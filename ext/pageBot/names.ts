/** Names a knowledge base or a group, and the folder of either. */
export const isBotId = (value: unknown): value is string =>
  typeof value === 'string' && /^[a-z0-9][a-z0-9-]{0,39}$/.test(value)

/** Makes an id of any text, one that is still free. */
export function slugify(text: string, taken: readonly string[]): string {
  const slug = text
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, 30)
  const wanted = slug || 'kb'
  let id = wanted
  for (let number = 2; taken.includes(id); number++) id = `${wanted}-${number}`
  return id
}

/** The one form in which a website's address is kept, and by which its token is found. */
export function cleanAddress(text: string): string {
  const typed = text.trim()
  const url = URL.canParse(typed) ? new URL(typed) : undefined
  const isSite = url && url.origin !== 'null'
  return (isSite ? url.origin + url.pathname : typed).replace(/\/+$/, '')
}
