/** Either puts a bookmark on the bookmarks bar, in whatever case. */
const BAR_TAGS: readonly string[] = ['bar', 'bookmarks-bar']
export const ADD_TAG = 'bar'

const MAX_LENGTH = 100

export const isBarTag = (tag: string): boolean => BAR_TAGS.includes(tag.toLowerCase())

export const hasBarTag = ({ tags }: { tags: readonly string[] }): boolean => tags.some(isBarTag)

/** Reads typed tags: commas part them, and they hold no white space. */
export function parseTags(text: string): string[] {
  const tags = text.split(/[,\n]/).map(tag => tag.trim().replace(/\s+/g, '-').slice(0, MAX_LENGTH))
  return [...new Set(tags)].filter(Boolean)
}

/** Puts others in the place of a tag; one that is there already stays single. */
export const replaceTag = (tags: readonly string[], tag: string, ...others: readonly string[]): string[] => [
  ...new Set([...tags.filter(other => other !== tag), ...others]),
]

/** A bookmark's tags after it went onto the bar or off it. */
export const withBar = (tags: readonly string[], isOnBar: boolean): string[] => {
  const others = tags.filter(tag => !isBarTag(tag))
  if (!isOnBar) return others
  const own = tags.filter(isBarTag)
  return [...others, ...(own.length > 0 ? own : [ADD_TAG])]
}
