declare module 'nspell' {
  import type { Dictionary } from 'dictionary-en'

  interface Speller {
    correct(word: string): boolean
    suggest(word: string): string[]
    add(word: string): Speller
  }

  export default function nspell(dictionary: Dictionary): Speller
}
