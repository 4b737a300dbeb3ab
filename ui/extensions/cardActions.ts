import type { Outcome } from '../../messages/define.ts'
import { ipc } from '../util/ipc.ts'
import { load, pinned, renderAll, setPinned, unavailable } from './extensionData.ts'
import { byId, message, view, withBusy } from './managerState.ts'

const { say } = message

/** The name, or what stands for it in a sentence. */
const nameOf = (id: string, otherwise = 'the extension') => byId(id)?.name || otherwise

/** Says what has become of a request; an answer that is missing belongs to one that runs already. */
function tell(result: Outcome | undefined, fallback: string, success = ''): void {
  if (result && !result.ok) say(result.error || fallback, true)
  else if (result && success) say(success)
}

function toggleIn(set: Set<string>, id: string): void {
  if (!set.delete(id)) set.add(id)
  renderAll()
}

async function inspect(id: string, target: 'background' | 'popup', fallback: string): Promise<void> {
  const action = target === 'popup' ? 'inspectPopup' : 'inspectBackground'
  const run = () => ipc.invoke('extensions:inspect', { id, target }).catch(unavailable)
  tell(await withBusy(`${action}:${id}`, run), fallback)
}

/** What the controls of an extension's card do. */
export const cardActions = {
  async toggle(id: string): Promise<void> {
    const extension = byId(id)
    if (!extension || view.busy.has(`toggle:${id}`)) return
    const on = !extension.enabled
    extension.enabled = on
    const result = await withBusy(`toggle:${id}`, () =>
      ipc.invoke('extensions:setEnabled', { id, on }).catch(unavailable),
    )
    tell(result, 'Could not change that extension.', `${nameOf(id, 'Extension')} is ${on ? 'on' : 'off'}.`)
    await load()
  },

  pin: (id: string): void => setPinned(id, !pinned().includes(id)),
  details: (id: string): void => toggleIn(view.openDetails, id),
  errors: (id: string): void => toggleIn(view.openErrors, id),

  async clearErrors(id: string): Promise<void> {
    const latest = (byId(id)?.errors ?? []).map(({ time }) => time)
    view.clearedBefore.set(id, Math.max(Date.now(), ...latest))
    renderAll()
    const result = await ipc.invoke('extensions:clearErrors', id).catch(unavailable)
    await load()
    if (result.ok) view.clearedBefore.delete(id)
  },

  askToRemove(id: string): void {
    view.confirmRemove = id
    renderAll()
  },

  keep(): void {
    view.confirmRemove = undefined
    renderAll()
  },

  /** True when it is gone. */
  async remove(id: string): Promise<boolean> {
    const name = nameOf(id)
    const result = await withBusy(`removeYes:${id}`, () =>
      ipc.invoke('extensions:remove', id).catch(unavailable),
    )
    if (!result) return false
    view.confirmRemove = undefined
    const warning = result.ok ? result.warning : undefined
    tell(result, 'Could not remove the extension.', warning ?? `Removed ${name}.`)
    if (result.ok) {
      view.openDetails.delete(id)
      view.openErrors.delete(id)
    }
    await load()
    return result.ok
  },

  async reload(id: string): Promise<void> {
    const result = await withBusy(`reload:${id}`, () =>
      ipc.invoke('extensions:reload', id).catch(unavailable),
    )
    if (!result) return
    tell(result, 'Could not reload the extension.', `Reloaded ${nameOf(id)}.`)
    await load()
  },

  async autoReload(id: string): Promise<void> {
    const extension = byId(id)
    if (!extension || view.busy.has(`autoReload:${id}`)) return
    const on = !extension.devAutoReload
    extension.devAutoReload = on
    const result = await withBusy(`autoReload:${id}`, () =>
      ipc.invoke('extensions:setAutoReload', { id, on }).catch(unavailable),
    )
    const success = on
      ? `Auto-reload is on: saving a file in the folder reloads ${nameOf(id)}.`
      : 'Auto-reload is off.'
    tell(result, 'Could not change auto-reload.', success)
    await load()
  },

  inspectBackground: (id: string) => inspect(id, 'background', 'Could not open DevTools for the background.'),
  inspectPopup: (id: string) => inspect(id, 'popup', 'Could not open the popup.'),

  /** True when the page has opened. */
  async options(id: string): Promise<boolean> {
    const result = await ipc.invoke('extensions:openOptions', id).catch(unavailable)
    tell(result, 'Could not open the options page.')
    return result.ok
  },
}
