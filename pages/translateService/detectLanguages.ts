import { franc } from 'franc'
import { iso6393To1 } from 'iso-639-3/iso6393-to-1.js'

/** Long enough to be told by itself; shorter texts are taken to be in the language of all together. */
const OWN_DETECTION_LENGTH = 200

/** The detector names standard Estonian, the table only the family. */
const TWO_LETTERS: Partial<Record<string, string>> = { ...iso6393To1, ekk: 'et' }

const detect = (text: string) => TWO_LETTERS[franc(text)]

/** The two-letter code of each text's language, where that can be told. */
export function detectLanguages(texts: readonly string[]): (string | undefined)[] {
  const common = detect(texts.join(' '))
  return texts.map(text => (text.length > OWN_DETECTION_LENGTH ? detect(text) : common))
}
