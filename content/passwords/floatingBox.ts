/** Styles are set one by one, which no content security policy forbids. */
export function styled(style: Partial<CSSStyleDeclaration>): HTMLElement {
  const element = document.createElement('div')
  // The page's own rules for its boxes are not meant for this one.
  Object.assign(element.style, { all: 'initial', display: 'block', boxSizing: 'border-box' }, style)
  return element
}

/** Shows a box above all of the page, at a point of the view that then scrolls with the document. */
export function floatNear(field: HTMLElement, box: HTMLElement, x: number, y: number): void {
  Object.assign(box.style, { position: 'absolute', left: `${scrollX + x}px`, top: `${scrollY + y}px` })
  box.popover = 'manual'
  // The field keeps the focus.
  box.addEventListener('mousedown', event => event.preventDefault())
  // Outside a modal dialog nothing takes clicks.
  const host = field.closest('dialog:modal') ?? document.body
  host.append(box)
  box.showPopover()
}
