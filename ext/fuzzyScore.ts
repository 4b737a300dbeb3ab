const FOLLOWS = 1
const BEGINS_WORD = 0.8
const ELSEWHERE = 0.15

/**
 * How well a typed text fits a longer one, from 0 (its characters do not occur there in their order) to 1 (both are
 * the same). A character counts most where it follows the one before, and well at the beginning of a word, so that
 * "gthb" and "gh co" find "github com" while letters scattered over a long text find nothing.
 */
export function fuzzyScore(text: string, query: string): number {
  if (query === '') return 0
  let points = 0
  let next = 0
  for (let index = 0; index < query.length; index++) {
    const found = text.indexOf(query[index]!, next)
    if (found < 0) return 0
    if (found === next) points += FOLLOWS
    else points += text[found - 1] === ' ' ? BEGINS_WORD : ELSEWHERE
    next = found + 1
  }
  const fit = points / query.length
  return fit * (0.8 + (0.2 * query.length) / text.length)
}
