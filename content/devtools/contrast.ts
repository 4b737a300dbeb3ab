import { contrast } from '../../ext/contrast.ts'
import type { AuditSection } from '../../messages/devtools.ts'
import { isBlank, isVisible, section } from './section.ts'

const MAX_ELEMENTS = 400

interface Color {
  channels: number[]
  alpha: number
}

const WHITE: Color = { channels: [255, 255, 255], alpha: 1 }

/** Nothing for a colour in another space, such as `oklch()`. */
function parse(text: string): Color | undefined {
  const numbers = /^rgba?\((.+)\)$/
    .exec(text)?.[1]
    ?.split(/[\s,/]+/)
    .map(Number)
  return numbers && { channels: numbers.slice(0, 3), alpha: numbers[3] ?? 1 }
}

const over = ({ channels, alpha }: Color, ground: Color): Color => ({
  channels: channels.map((channel, at) => channel * alpha + ground.channels[at]! * (1 - alpha)),
  alpha: 1,
})

/** "image" when a picture lies anywhere behind the text; nothing when a colour can't be read. */
function backgroundOf(element: Element | null): Color | 'image' | undefined {
  if (!element) return WHITE
  const { backgroundImage, backgroundColor } = getComputedStyle(element)
  const below = backgroundImage === 'none' ? backgroundOf(element.parentElement) : 'image'
  if (below === 'image') return below
  const own = parse(backgroundColor)
  return own && own.alpha < 1 ? below && over(own, below) : own
}

/** The first text of each visible element that has one. */
function firstTexts(): Map<Element, string> {
  const found = new Map<Element, string>()
  const met = new Set<Element>()
  const walker = document.createTreeWalker(document.body ?? document.documentElement, NodeFilter.SHOW_TEXT)
  while (found.size < MAX_ELEMENTS && walker.nextNode()) {
    const { parentElement: parent, data } = walker.currentNode as Text
    if (!parent || isBlank(data) || met.has(parent)) continue
    met.add(parent)
    if (!parent.matches('script, style, noscript, template, option') && isVisible(parent))
      found.set(parent, data)
  }
  return found
}

function complaint(element: Element, background: Color): string | undefined {
  const { color, fontSize, fontWeight } = getComputedStyle(element)
  const foreground = parse(color)
  if (!foreground) return undefined
  const ratio = contrast(over(foreground, background).channels, background.channels)
  const size = Number.parseFloat(fontSize) || 16
  const needed = size >= 24 || (size >= 18.66 && Number(fontWeight) >= 700) ? 3 : 4.5
  if (ratio >= needed) return undefined
  const ground = background.channels.map(Math.round).join(', ')
  return `Low contrast ${ratio.toFixed(2)}:1 (needs ${needed}:1) for ${Math.round(size)}px text, ${color} on rgb(${ground})`
}

export const auditContrast = (): AuditSection =>
  section('contrast', 'Text contrast', add => {
    const texts = firstTexts()
    let skipped = 0
    for (const [element, text] of texts) {
      const background = backgroundOf(element)
      if (background === 'image') skipped++
      const message = typeof background === 'object' && complaint(element, background)
      if (message) add('warn', message, element, text)
    }
    const unchecked = skipped > 0 ? `, ${skipped} not checked (text over a background image)` : ''
    return `${texts.size} text element(s) checked${unchecked}. Quick check: overlapping or positioned backgrounds are not detected.`
  })
