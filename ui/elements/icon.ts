/** An icon's whole name in the Carbon set. The build ships the icons whose names stand in the source. */
export type IconName = `carbon:${string}`

export function icon(name: IconName): HTMLElement {
  const element = document.createElement('i')
  element.className = `i ${name}`
  element.ariaHidden = 'true'
  return element
}
