import { PRESETS, type PresetName, type Viewport } from '../../messages/devtools.ts'
import type { ViewBounds } from '../../messages/tabs/pages.ts'
import { icon } from '../elements/icon.ts'
import { iconButton } from '../elements/iconButton.ts'
import { make } from '../elements/make.ts'
import { placeAt } from '../elements/placeAt.ts'
import { smallButton } from '../elements/smallButton.ts'
import { keybindings } from '../windows/keybindings.ts'

export const labelOf = ({ preset }: Viewport): string =>
  preset === 'custom' ? 'Custom' : PRESETS[preset].label
export const percent = (scale = 1): number => Math.round(scale * 100)

/** What lies around a page that is shown as a device. */
export function createDeviceFrame(actions: {
  choose(preset: PresetName): void
  rotate(): void
  exit(): void
}) {
  const backdrop = make('div', 'corv-resp-backdrop')
  const frame = make('div', 'corv-resp-frame')
  const label = make('span', 'corv-resp-label')
  const chips = Object.entries(PRESETS).map(([name, { label, width, height }]) => {
    const chip = smallButton(label, () => actions.choose(name as PresetName), {
      title: `${label} ${width} x ${height}`,
    })
    chip.classList.add('corv-resp-chip')
    chip.dataset.preset = name
    return chip
  })
  const exit = smallButton('Exit', actions.exit, {
    title: `Exit responsive preview${keybindings.hint('toggleResponsive')}`,
  })
  exit.classList.add('corv-resp-exit')
  exit.ariaLabel = 'Exit responsive preview'
  const rotate = iconButton('carbon:rotate', 'Rotate', actions.rotate)
  const bar = make('div', 'corv-resp-bar', icon('carbon:devices'), label, ...chips, rotate, exit)
  Object.assign(bar, { role: 'toolbar', ariaLabel: 'Responsive preview' })
  bar.addEventListener('keydown', event => {
    if (event.key !== 'Escape') return
    event.preventDefault()
    event.stopPropagation()
    actions.exit()
  })
  const status = Object.assign(make('div', 'corv-resp-live'), { role: 'status' })
  const parts = [backdrop, frame, bar]
  const setShown = (isShown: boolean) => {
    for (const part of parts) part.hidden = !isShown
  }
  backdrop.ariaHidden = 'true'
  frame.ariaHidden = 'true'
  setShown(false)
  document.body.append(...parts, status)

  return {
    hasFocus: (): boolean => bar.contains(document.activeElement),
    hide: () => setShown(false),

    show(viewport: Viewport, area: ViewBounds, page: ViewBounds, scale: number): void {
      const bezel = viewport.mobile ? 8 : 3
      const width = Math.max(page.width, Math.min(area.width - 16, 560))
      const x = Math.max(area.x + 8, Math.round(page.x + (page.width - width) / 2))
      placeAt(backdrop, area)
      placeAt(frame, {
        x: page.x - bezel,
        y: page.y - bezel,
        width: page.width + 2 * bezel,
        height: page.height + 2 * bezel,
      })
      placeAt(bar, { x, y: page.y - 38, width, height: 32 })
      frame.classList.toggle('mobile', viewport.mobile)
      const text = `${labelOf(viewport)} ${viewport.width} × ${viewport.height} (${percent(scale)}%)`
      if (label.textContent !== text) label.textContent = text
      for (const chip of chips) chip.ariaPressed = String(chip.dataset.preset === viewport.preset)
      setShown(true)
    },

    /** Emptied first, so that the same words are said again. */
    announce(text: string): void {
      status.textContent = ''
      setTimeout(() => status.replaceChildren(text), 50)
    },
  }
}
