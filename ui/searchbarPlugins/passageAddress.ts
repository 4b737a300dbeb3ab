import type { TextFragment } from '../../messages/places/places.ts'

// A hyphen of its own would part the passage from what stands around it.
const encode = (text: string): string => encodeURIComponent(text.toWellFormed()).replaceAll('-', '%2d')

/** The address of a passage of a page: the page opens there, with the words marked. */
export function addressOfPassage(url: string, passage: TextFragment | undefined): string {
  if (!passage || url.includes('#')) return url
  const { contextBefore, fragment, contextAfter } = passage
  const before = contextBefore ? `${encode(contextBefore)}-,` : ''
  const after = contextAfter ? `,-${encode(contextAfter)}` : ''
  return `${url}#:~:text=${before}${encode(fragment)}${after}`
}
