/** A text as it is compared, with the way back to the text as it stands. */
export interface Folded {
  text: string
  /** The place in the original of a place in `text`. `isEnd` takes in the whole of a letter that became several. */
  placeOf(index: number, isEnd?: boolean): number
}

/** What no decomposition takes apart, and people type the plain way all the same. */
const PLAIN: Readonly<Record<string, string>> = {
  '‘': "'",
  '’': "'",
  '׳': "'",
  '“': '"',
  '”': '"',
  '״': '"',
  ø: 'o',
  đ: 'd',
  ł: 'l',
  æ: 'ae',
  œ: 'oe',
}
/**
 * Accents, the vowel signs of Hebrew and Arabic, and signs without a width. Not what makes a kana voiced, nor "й" of
 * "и": those are letters of their own.
 */
const IGNORED =
  /(?!\u3099|\u309a|(?<=и)\u0306)\p{Script=Inherited}|[\u0591-\u05bd\u05bf\u05c1\u05c2\u05c4\u05c5\u05c7]|\p{Default_Ignorable_Code_Point}/gu
const KATAKANA = /[\u30a1-\u30f6]/g
const TO_HIRAGANA = -0x60

const known = new Map<string, string>()

function foldCharacter(character: string): string {
  let folded = known.get(character)
  if (folded === undefined) {
    // By way of the capitals "ß" becomes "ss".
    const plain = character.normalize('NFKD').toUpperCase().toLowerCase().replace(IGNORED, '')
    folded = (PLAIN[plain] ?? plain)
      .normalize('NFC')
      .replace(KATAKANA, letter => String.fromCharCode(letter.charCodeAt(0) + TO_HIRAGANA))
    known.set(character, folded)
  }
  return folded
}

/** Without case and accents. Unless the text `keepsSpace`, white space of any length counts as one space. */
export function fold(original: string, keepsSpace: boolean): Folded {
  /** Only where the length changes, which is seldom: a long text needs no table of all its places. */
  const changes: { from: number; to: number; start: number; end: number }[] = []
  let shift = 0
  const pattern = keepsSpace ? /\P{ASCII}/gu : /[ \t\r\n]{2,}|[\t\r\n]|\P{ASCII}/gu
  const text = original.replace(pattern, (found, start: number) => {
    const folded = found < '\x7f' ? ' ' : foldCharacter(found)
    if (folded.length !== found.length) {
      changes.push({
        from: start + shift,
        to: start + shift + folded.length,
        start,
        end: start + found.length,
      })
      shift += folded.length - found.length
    }
    return folded
  })

  function lastChangeUpTo(index: number) {
    let [low, high] = [0, changes.length]
    while (low < high) {
      const middle = (low + high) >> 1
      if (changes[middle]!.from <= index) low = middle + 1
      else high = middle
    }
    return changes[low - 1]
  }

  return {
    text: text.toLowerCase(),
    placeOf(index, isEnd = false) {
      const change = lastChangeUpTo(isEnd ? index - 1 : index)
      if (!change) return index
      if (index >= change.to) return change.end + index - change.to
      return isEnd ? change.end : change.start
    },
  }
}
