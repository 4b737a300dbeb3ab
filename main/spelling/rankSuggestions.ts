const letters = (word: string) => [...word.toLowerCase()].sort().join('')

/** Most slips only swap two letters: "teh" means "the" sooner than "ten". */
export function rankSuggestions(word: string, suggestions: readonly string[]): string[] {
  const typed = letters(word)
  const isSwap = (suggestion: string) => letters(suggestion) === typed
  return [...suggestions.filter(isSwap), ...suggestions.filter(suggestion => !isSwap(suggestion))]
}
