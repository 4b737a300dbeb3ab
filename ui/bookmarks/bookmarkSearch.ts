/** What a search for bookmarks asks for: "tea #work" means the word in bookmarks with a tag that begins with "work". */
export interface BookmarkSearch {
  words: string
  tags: string[]
}

const isTag = (word: string) => word.length > 1 && word.startsWith('#')

export function parseBookmarkSearch(text: string): BookmarkSearch {
  const parts = text.split(/\s/)
  return {
    words: parts
      .filter(part => !isTag(part))
      .join(' ')
      .trim(),
    tags: parts.filter(isTag).map(tag => tag.slice(1)),
  }
}

/** The search without one of its tags. */
export function withoutTag(text: string, tag: string): string {
  const parts = text.split(/\s/)
  return parts
    .toSpliced(parts.indexOf(`#${tag}`), 1)
    .join(' ')
    .trim()
}
