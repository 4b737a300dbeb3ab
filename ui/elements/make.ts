/** Makes an element with a text, which may come from anywhere: it is never read as markup. */
export function make<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  className = '',
  ...content: (string | Node)[]
): HTMLElementTagNameMap[Tag] {
  const element = document.createElement(tag)
  if (className) element.className = className
  element.append(...content)
  return element
}

/** A button that sends no form. Its class alone gives it a look. */
export function plainButton(
  className: string,
  onClick: (event: MouseEvent) => void,
  ...content: (string | Node)[]
): HTMLButtonElement {
  const element = make('button', className, ...content)
  element.type = 'button'
  element.addEventListener('click', onClick)
  return element
}

/** One that keeps the focus when it is drawn anew under the same key. */
export function keyedButton(
  key: string,
  ...[className, onClick, ...content]: Parameters<typeof plainButton>
): HTMLButtonElement {
  const element = plainButton(className, onClick, ...content)
  element.dataset.key = key
  return element
}
