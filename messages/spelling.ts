import { fromContent, fromWindow } from './define.ts'

export const spellingMessages = {
  /** The user types the first of a text into a page. */
  writingBegan: fromContent(),
  /** Answers the words that may have been meant, the likeliest first; nothing for a word that is spelt right. */
  findSpellings: fromWindow<string, string[] | null>(),
  addWordToSpellCheckerDictionary: fromWindow<string>(),
}
