import { readableFrames, visibleTextNodes } from '../visibleText.ts'

const maxCharsToTranslate = 200_000
const CHUNK_LENGTH = 500
/** An engine that has lost its way repeats itself. */
const MAX_GROWTH = 20
const LEFT_OUT = 'pre, code, [class*="-hidden"]'

/** Gives the translations in the order of the texts, or nothing when no more will come. */
export type Translator = (query: string[]) => Promise<string[] | undefined>

function getNodes(): Text[] {
  const title = document.querySelector('title')?.firstChild
  const shown = [document, ...readableFrames()].flatMap(each => visibleTextNodes(each, LEFT_OUT))
  const nodes = title instanceof Text ? [title, ...shown] : shown
  return nodes.filter(({ data }) => data.replace(/[\s\d]/g, '').length > 2)
}

/** The selection first, then what is on screen. */
function scoreOf(node: Text): number {
  const selection = node.ownerDocument.getSelection()
  const isSelected =
    selection?.type === 'Range' && selection.getRangeAt(0).commonAncestorContainer.contains(node)
  const frameTop = node.ownerDocument.defaultView?.frameElement?.getBoundingClientRect().top ?? 0
  const box = node.parentElement?.getBoundingClientRect()
  const isOnScreen = box !== undefined && box.bottom + frameTop > 0 && box.top + frameTop < innerHeight
  return (isSelected ? 2 : 0) + (isOnScreen ? 1 : 0)
}

/** The user may have scrolled or selected since the last one. */
function nextChunk(left: ReadonlySet<Text>): Text[] {
  const ranked = [...left].map(node => ({ node, score: scoreOf(node) })).sort((a, b) => b.score - a.score)
  const chunk: Text[] = []
  let length = 0
  for (const { node } of ranked) {
    if (length >= CHUNK_LENGTH) break
    chunk.push(node)
    length += node.length
  }
  return chunk
}

/** A translation as it is to stand in the place of its source; nothing for one that can't be right. */
function fitTranslation(source: string, translation: string, lang: string): string | undefined {
  let text = translation.trim()
  if (source.length > 2 && text.length > source.length * MAX_GROWTH) {
    console.warn('skipping possibly invalid translation: ', source, translation)
    return undefined
  }
  // What could not be translated stays as it is, to the last space.
  if (translation === source) return source
  const first = source.charAt(0)
  if (lang === 'en' && /\S/.test(first) && first === first.toUpperCase()) {
    text = text.charAt(0).toUpperCase() + text.slice(1)
  }
  return `${/^\s/.test(source) ? ' ' : ''}${text}${/\s$/.test(source) ? ' ' : ''}`
}

/** Rewrites the page's text, a chunk at a time. */
export async function translate(lang: string, translator: Translator): Promise<void> {
  const left = new Set(getNodes())
  let translated = 0
  do {
    const chunk = nextChunk(left)
    const query = chunk.map(({ data }) => data)
    const answers = await translator(query)
    if (!answers) return
    for (const [index, node] of chunk.entries()) {
      const source = query[index]!
      const text = fitTranslation(source, answers[index] ?? source, lang)
      left.delete(node)
      // The page may have written something new there meanwhile.
      if (text === undefined || node.data !== source) continue
      if (text !== source) node.data = text
      translated += source.length
    }
    console.log(`translated ${translated} chars`)
  } while (translated < maxCharsToTranslate && left.size > 0)
}
