export const wordsOf = (query: string): string[] => query.toLowerCase().split(/\s+/).filter(Boolean)

/** In any order and any case. Without words every text matches. */
export function hasAllWords(text: string, words: readonly string[]): boolean {
  const lowered = text.toLowerCase()
  return words.every(word => lowered.includes(word))
}
