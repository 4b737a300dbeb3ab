import { clamp } from '../../ext/clamp.ts'
import { BAD_SIZE, isPreset, SIDES, type Viewport } from '../../messages/devtools.ts'
import { swallow } from '../../platform/debug.ts'
import type { Device } from '../../platform/pages/inspector.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { getView } from '../tabs/viewManager.ts'
import { validTab } from './capture.ts'

interface Preview {
  preset: Viewport['preset']
  device: Device
  /** Only this window draws the frame and the way out. */
  owner: NativeWindow
}

const viewports = new Map<string, Preview>()
const ownerWatched = new WeakSet<NativeWindow>()

function cleanDevice({ width, height, deviceScaleFactor, mobile, scale }: Device): Device {
  if (!Number.isFinite(width) || !Number.isFinite(height)) throw new Error(BAD_SIZE)
  const side = (length: number) => clamp(Math.round(length), SIDES.min, SIDES.max)
  return {
    width: side(width),
    height: side(height),
    deviceScaleFactor: clamp(deviceScaleFactor, 1, 4) || 1,
    mobile: mobile === true,
    scale: clamp(scale, 0.05, 1) || 1,
  }
}

export async function endViewport(tabId: string): Promise<void> {
  viewports.delete(tabId)
  await getView(tabId)?.inspector.emulate(undefined)
}

/** An interface that is gone, or has started anew, leaves no page shrunk. */
function watchOwner(window: NativeWindow): void {
  if (ownerWatched.has(window)) return
  ownerWatched.add(window)
  const dropOwner = () => {
    for (const [tabId, { owner }] of viewports) if (owner === window) endViewport(tabId).catch(swallow)
  }
  window.once('closed', dropOwner).on('loaded', dropOwner)
}

/** The page of a sleeping tab gets it when it wakes. */
export async function setViewport(
  tabId: string,
  wanted: Viewport & Device,
  owner: NativeWindow,
): Promise<void> {
  if (!validTab(tabId)) throw new Error('Unknown tab.')
  const device = cleanDevice(wanted)
  watchOwner(owner)
  const before = viewports.get(tabId)?.owner
  if (before && before !== owner) before.send('devtools:viewport-taken', { tabId })
  viewports.set(tabId, { preset: isPreset(wanted.preset) ? wanted.preset : 'custom', device, owner })
  await getView(tabId)?.inspector.emulate(device)
}

export function viewportOf(tabId: string): Viewport | null {
  const preview = viewports.get(tabId)
  if (!preview) return null
  const { width, height, deviceScaleFactor, mobile } = preview.device
  return { preset: preview.preset, width, height, deviceScaleFactor, mobile }
}

export function emulateAgain(tabId: string, page: PageView): void {
  page.inspector
    .emulate(viewports.get(tabId)?.device)
    .catch(error => console.warn('devtools: emulation', error))
}
