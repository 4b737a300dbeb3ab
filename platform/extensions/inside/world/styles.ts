/** Adopted sheets are not subject to the page's policy. */
const sheets = new Map<string, CSSStyleSheet>()

/**
 * A user's style gives way to the page's own, but for what it calls important, which wins: so does a layer among styles
 * that have none.
 */
export function addStyle(css: string, isUsers = false): void {
  removeStyle(css)
  const sheet = new CSSStyleSheet()
  sheet.replaceSync(isUsers ? `@layer{${css}}` : css)
  sheets.set(css, sheet)
  document.adoptedStyleSheets.push(sheet)
}

export function removeStyle(css: string): void {
  const sheet = sheets.get(css)
  if (!sheet) return
  sheets.delete(css)
  document.adoptedStyleSheets = document.adoptedStyleSheets.filter(each => each !== sheet)
}
