/** Adopted sheets are not subject to the page's policy. */
const sheets = new Map<string, CSSStyleSheet>()

export function addStyle(css: string): void {
  removeStyle(css)
  const sheet = new CSSStyleSheet()
  sheet.replaceSync(css)
  sheets.set(css, sheet)
  document.adoptedStyleSheets.push(sheet)
}

export function removeStyle(css: string): void {
  const sheet = sheets.get(css)
  if (!sheet) return
  sheets.delete(css)
  document.adoptedStyleSheets = document.adoptedStyleSheets.filter(each => each !== sheet)
}
