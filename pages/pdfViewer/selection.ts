import type { Sheet } from './sheet.ts'

/** Of a page in whose text the selection begins or ends, only that part. */
async function selectedIn(sheet: Sheet, selection: Range): Promise<string> {
  const { element, text } = sheet
  const begins = text.holds(selection.startContainer)
  const ends = text.holds(selection.endContainer)
  if (!begins && !ends) return sheet.readWords()
  const part = selection.cloneRange()
  if (!begins) part.setStart(element, 0)
  if (!ends) part.setEnd(element, element.childNodes.length)
  const words = part.cloneContents()
  for (const lineEnd of words.querySelectorAll('br')) lineEnd.replaceWith('\n')
  return words.textContent
}

/** The engine moves the beginning of a selection out of a page that is hidden. */
export function keepAnchorShown(): void {
  let holder: Element | null | undefined
  document.addEventListener('selectionchange', () => {
    const page = getSelection()?.anchorNode?.parentElement?.closest('.page-container')
    if (page === holder) return
    holder?.classList.remove('holds-anchor')
    page?.classList.add('holds-anchor')
    holder = page
  })
}

/** The engine copies nothing from a page that is out of sight. */
export function copyWholePages(sheets: readonly Sheet[]): void {
  function onCopy(event: Event): void {
    const selection = getSelection()
    const range = selection?.rangeCount ? selection.getRangeAt(0) : undefined
    const selected = sheets.filter(({ element }) => range?.intersectsNode(element))
    if (!range || selected.every(({ element }) => element.matches('.in-sight'))) return
    event.preventDefault()
    event.stopPropagation()
    const words = Promise.all(selected.map(sheet => selectedIn(sheet, range)))
    const type = 'text/plain'
    const item = new ClipboardItem({ [type]: words.then(pages => new Blob([pages.join('\n')], { type })) })
    navigator.clipboard.write([item]).catch(console.warn)
  }
  // Before the library's own, which knows only what is there.
  addEventListener('copy', onCopy, true)
}
