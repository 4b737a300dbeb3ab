import type { Anchor, ExtensionSummary, ToolbarAction } from '../../messages/extensions.ts'
import { toast } from '../elements/toast.ts'
import { ipc } from '../util/ipc.ts'
import { settings } from '../util/settings/settings.ts'

/** What the window knows of the profile's extensions. The main process holds and runs them. */
export const data = {
  developerMode: false,
  networking: false,
  networkingActive: false,
  extensions: [] as ExtensionSummary[],
  /** For this window's selected tab. */
  actions: [] as ToolbarAction[],
  loaded: false,
}

const listeners: (() => void)[] = []

export const onRender = (listener: () => void): void => void listeners.push(listener)

export function renderAll(): void {
  for (const listener of listeners) listener()
}

function warn(error: unknown): undefined {
  console.warn('[extensions] a request failed:', error)
}

/** For a request that did not get through: the answer that its handler would give. */
export function unavailable(error: unknown) {
  warn(error)
  return { ok: false as const, error: 'Extensions are not available right now.' }
}

export async function load(): Promise<void> {
  const list = await ipc.invoke('extensions:list').catch(warn)
  if (list) {
    const { extensions, developerMode, extensionNetworking, extensionNetworkingActive } = list
    Object.assign(data, {
      extensions,
      developerMode,
      networking: extensionNetworking,
      networkingActive: extensionNetworkingActive,
    })
  }
  data.actions = (await ipc.invoke('extensions:actions').catch(warn)) ?? []
  data.loaded = true
  renderAll()
}

/** In the order in which they were pinned. A pin outlives its extension's being turned off. */
export function pinned(): string[] {
  const stored: unknown = settings.get('extPinned')
  return Array.isArray(stored) ? stored.filter(id => typeof id === 'string') : []
}

export function setPinned(id: string, isPinned: boolean): void {
  settings.set('extPinned', [...pinned().filter(each => each !== id), ...(isPinned ? [id] : [])])
  renderAll()
}

function anchorOf(element: Element): Anchor {
  const { x, y, width, height } = element.getBoundingClientRect()
  return { x: Math.round(x), y: Math.round(y), width: Math.round(width), height: Math.round(height) }
}

/** A popup hangs under `anchor`. */
export async function clickAction(id: string, anchor: Element): Promise<void> {
  const result = await ipc
    .invoke('extensions:clickAction', { id, anchor: anchorOf(anchor) })
    .catch(unavailable)
  if (!result.ok) toast(result.error, true)
}
