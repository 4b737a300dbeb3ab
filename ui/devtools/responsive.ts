import {
  BAD_SIZE,
  isPreset,
  isSide,
  PRESETS,
  type Viewport,
  type ViewportRequest,
  type ViewportResult,
} from '../../messages/devtools.ts'
import type { ViewBounds } from '../../messages/tabs/pages.ts'
import { tasks } from '../tabState/tabState.ts'
import { corvTools } from '../tools/consoleHandle.ts'
import { commandBus } from '../util/commandBus.ts'
import { ipc, refusal } from '../util/ipc.ts'
import { webviews } from '../webviews/webviews.ts'
import { createDeviceFrame, labelOf, percent } from './deviceFrame.ts'
import { fitDevice } from './fitDevice.ts'

/** A custom size below this width is taken for a touch device's. */
const MOBILE_BELOW = 800

interface Preview extends Viewport {
  /** As last sent to the main process. */
  scale?: number
  pending?: Promise<{ ok: true } | { error: string }>
}

const states = new Map<string | null, Preview>()
const listeners: (() => void)[] = []

const frame = createDeviceFrame({
  choose: preset => responsive.set(webviews.selectedId, preset),
  rotate: () => responsive.rotate(),
  exit: () => responsive.off(webviews.selectedId),
})

function narrow(area: ViewBounds): ViewBounds | undefined {
  const state = states.get(webviews.selectedId)
  return state && fitDevice(state, area).bounds
}

function emulate(tabId: string, state: Preview, scale: number): void {
  if (state.scale === scale) return
  const { preset, width, height, deviceScaleFactor, mobile } = state
  state.scale = scale
  state.pending = ipc
    .invoke('devtools:emulate', { tabId, preset, width, height, deviceScaleFactor, mobile, scale })
    .catch(refusal)
  state.pending.then(notify)
}

function notify(): void {
  for (const listener of listeners) listener()
}

/** Follows the page's bounds, which `narrow` gives. */
function layout(): void {
  const tabId = webviews.selectedId
  const state = states.get(tabId)
  if (!tabId || !state || webviews.isFullScreen(tabId)) {
    frame.hide()
    return
  }
  const area = webviews.getPageArea()
  const { bounds, scale } = fitDevice(state, area)
  frame.show(state, area, bounds, scale)
  emulate(tabId, state, scale)
}

/** Split view narrows the page area too, and gives way. */
function begin(tabId: string, viewport: Viewport): Preview {
  const state: Preview = { ...viewport }
  if (!states.has(tabId)) commandBus.send('split-close')
  states.set(tabId, state)
  webviews.boundsFilter = narrow
  if (tabId === webviews.selectedId) webviews.resize()
  else emulate(tabId, state, 1)
  return state
}

function customViewport(before: Viewport | undefined, width: number, height: number): Viewport {
  const { deviceScaleFactor = 1, mobile = width < MOBILE_BELOW } = before ?? {}
  return { preset: 'custom', width, height, deviceScaleFactor, mobile }
}

/** Shows the selected tab at the size of a device. Each tab has a preview of its own, or none. */
export const responsive = {
  stateOf: (tabId: string | null): Readonly<Preview> | undefined => states.get(tabId),
  onChange: (listener: () => void): void => void listeners.push(listener),

  /** The size counts only for "custom". */
  async set(
    tabId: string | null,
    preset: Viewport['preset'],
    width = 0,
    height = 0,
  ): Promise<ViewportResult> {
    if (!tabId) return { ok: false, text: 'No open tab.' }
    if (preset !== 'custom' && !isPreset(preset)) return { ok: false, text: 'Unknown preset.' }
    const viewport =
      preset === 'custom'
        ? customViewport(states.get(tabId), Math.round(width), Math.round(height))
        : { preset, ...PRESETS[preset] }
    if (!isSide(viewport.width) || !isSide(viewport.height)) return { ok: false, text: BAD_SIZE }
    const state = begin(tabId, viewport)
    const answer = await state.pending
    if (answer && 'error' in answer) return { ok: false, text: answer.error }
    if (tabId === webviews.selectedId)
      frame.announce(`Responsive preview: ${labelOf(state)} ${state.width} by ${state.height}`)
    const text = `Shown at ${percent(state.scale)}% in the window; clicks and screenshots use the device size.`
    return { ok: true, text }
  },

  /** Also without a preview of this window: another one's may still hold the page. */
  async off(tabId: string | null): Promise<ViewportResult> {
    if (!tabId) return { ok: true }
    const wasShown = states.delete(tabId) && tabId === webviews.selectedId
    if (wasShown) {
      if (frame.hasFocus()) webviews.focus()
      webviews.resize()
      frame.announce('Responsive preview off')
      if (states.size === 0) commandBus.send('split-resume')
    }
    notify()
    const answer = await ipc.invoke('devtools:emulate', { tabId, off: true }).catch(refusal)
    return 'error' in answer ? { ok: false, text: answer.error } : { ok: true }
  },

  endAll(): void {
    for (const tabId of states.keys()) responsive.off(tabId)
  },

  adopt(tabId: string, viewport: Viewport): void {
    if (!states.has(tabId) && tabId === webviews.selectedId) begin(tabId, viewport)
  },

  rotate(): void {
    const state = states.get(webviews.selectedId)
    if (state) responsive.set(webviews.selectedId, 'custom', state.height, state.width)
  },

  /** With the name of a preset it only ever starts or changes the preview. */
  toggle(preset?: unknown): void {
    const tabId = webviews.selectedId
    if (isPreset(preset)) responsive.set(tabId, preset)
    else if (states.has(tabId)) responsive.off(tabId)
    else responsive.set(tabId, 'phone')
  },

  async answer({ preset, width, height }: ViewportRequest): Promise<ViewportResult> {
    const tabId = webviews.selectedId
    if (!tabId || !webviews.hasViewForTab(tabId)) return { ok: false, text: 'The selected tab has no page.' }
    return preset === 'off' ? responsive.off(tabId) : responsive.set(tabId, preset, width, height)
  },
}

webviews.onPageAreaChange(layout)
tasks.on('tab-selected', () => setTimeout(layout))
tasks.on('tab-destroyed', tabId => states.has(tabId) && responsive.off(tabId))
// The other window may change or end it. Should the tab come back, what holds then is adopted.
ipc.on('devtools:viewport-taken', ({ tabId }) => {
  if (states.delete(tabId) && tabId === webviews.selectedId) webviews.resize()
})
corvTools.responsive = responsive
