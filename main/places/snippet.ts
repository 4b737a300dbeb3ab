import type { FoundPlace } from '../../messages/places/places.ts'
import { matchForm } from './tokenize.ts'

const WINDOW = 11
const WORDS_BEFORE = 2
const WORDS_AFTER = 4
const LONGEST_WAY_TO_SENTENCE = 10

interface Window {
  end: number
  score: number
}

/**
 * The end of the stretch of `WINDOW` words that holds the most words of the query: the last one of the first
 * unbroken run of equally good stretches.
 */
function bestWindow(matches: readonly (string | undefined)[], queryForms: readonly string[]): Window {
  const best = { end: -1, score: 0 }
  const lastSeen = new Map<string, number>()
  let lastMatch = -WINDOW
  for (const [end, form] of matches.entries()) {
    if (form !== undefined) {
      lastSeen.set(form, end)
      lastMatch = end
    }
    if (lastMatch <= end - WINDOW) continue
    const score = queryForms.filter(query => (lastSeen.get(query) ?? -WINDOW) > end - WINDOW).length
    if (score > best.score || (score > 0 && score === best.score && best.end === end - 1)) {
      best.end = end
      best.score = score
    }
  }
  return best
}

/** Gives the query's word that a word of the page is a form of. */
function findMatch(queryForms: readonly string[]): (word: string) => string | undefined {
  const initials = new Set(queryForms.map(form => form[0]))
  return word => {
    // A word keeps its first letter in all its forms, which rules most of them out at little cost.
    const initial = word[0]!.toLowerCase()
    if (initial >= 'a' && initial <= 'z' && !initials.has(initial)) return undefined
    const form = matchForm(word)
    return queryForms.includes(form) ? form : undefined
  }
}

/** The passage of a page's text that fits a query best; nothing when the text holds no word of the query. */
export function createSnippet(
  text: string,
  query: string,
): Pick<FoundPlace, 'searchSnippet' | 'searchFragment'> {
  const queryForms = query.split(/\s+/).map(matchForm).filter(Boolean)
  const words = text.split(/\s+/).filter(Boolean)
  const matches = words.map(findMatch(queryForms))
  const { end } = bestWindow(matches, queryForms)
  if (end < 0) return {}

  const windowStart = Math.max(end - WINDOW + 1, 0)
  const first = matches.findIndex((form, index) => index >= windowStart && form !== undefined)
  const last = matches.findLastIndex((form, index) => index <= end && form !== undefined)

  let start = Math.max(windowStart - WORDS_BEFORE, 0)
  for (let index = start; index > 0 && index >= start - LONGEST_WAY_TO_SENTENCE; index--) {
    if (!/[.,]$/.test(words[index]!)) continue
    start = index + 1
    break
  }
  return {
    searchSnippet: `${words.slice(start, end + WORDS_AFTER + 1).join(' ')}...`,
    searchFragment: {
      contextBefore: words[first - 1],
      fragment: words.slice(first, last + 1).join(' '),
      contextAfter: words[last + 1],
    },
  }
}
