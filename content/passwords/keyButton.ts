import { getLoginFields } from './fields.ts'
import { type FloatingBox, floatNear, styled } from './floatingBox.ts'
import { getPasswordStep } from './steps.ts'

const SIZE = 20
const GAP = 10
const SVG = 'http://www.w3.org/2000/svg'
const KEY_OUTLINE = 'M13.4 13.6 3 24v5h5v-3h3v-3h3l4.4-4.4a8 8 0 1 0-5-5ZM22 9a1 1 0 1 1 0 2 1 1 0 0 1 0-2Z'

let currentUnlockButton: FloatingBox | undefined

function drawing(name: string, attributes: Record<string, string>): SVGElement {
  const element = document.createElementNS(SVG, name)
  for (const [attribute, value] of Object.entries(attributes)) element.setAttribute(attribute, value)
  return element
}

function getKeyIcon(): SVGElement {
  const icon = drawing('svg', { viewBox: '0 0 32 32', width: '16', height: '16', 'aria-hidden': 'true' })
  const outline = { fill: 'none', stroke: 'currentColor', 'stroke-width': '2', 'stroke-linejoin': 'round' }
  icon.append(drawing('path', { d: KEY_OUTLINE, ...outline }))
  icon.style.display = 'block'
  return icon
}

/** In colours of its own: in those of its field a page could hide the key, and have it clicked unseen. */
function createUnlockButton(onPress: () => void): HTMLElement {
  const button = styled({
    width: `${SIZE}px`,
    height: `${SIZE}px`,
    padding: '2px',
    color: 'black',
    // Low enough for the lowest of fields.
    background: 'white content-box',
    borderRadius: '5px',
    transition: 'color 0.1s',
  })
  const icon = getKeyIcon()
  icon.style.opacity = '0.7'
  button.append(icon)
  button.addEventListener('mouseenter', () => icon.style.setProperty('opacity', '1'))
  button.addEventListener('mouseleave', () => icon.style.setProperty('opacity', '0.7'))
  button.addEventListener('mousedown', onPress)
  return button
}

function removeUnlockButton(): void {
  currentUnlockButton?.remove()
  currentUnlockButton = undefined
}

/** Puts a key into the username or password field for as long as it has the focus. */
export function offerKeyButton(onPress: () => void): void {
  function maybeAddUnlockButton(target: EventTarget | null): void {
    if (!(target instanceof HTMLInputElement)) return
    const fields = getLoginFields(target)
    const password = fields ? fields.password : getPasswordStep()?.password
    if (target !== fields?.username && target !== password) return
    removeUnlockButton()
    const { right, top, height } = target.getBoundingClientRect()
    currentUnlockButton = floatNear(target, createUnlockButton(onPress), {
      id: 'password-key-button',
      x: right - SIZE - GAP,
      y: top + (height - SIZE) / 2,
    })
  }

  maybeAddUnlockButton(document.activeElement)
  addEventListener('blur', removeUnlockButton, true)
  addEventListener('focus', ({ target }) => maybeAddUnlockButton(target), true)
}

export function showThatNothingIsSaved(): void {
  currentUnlockButton?.content.style.setProperty('color', 'rgb(180, 0, 0)')
}
