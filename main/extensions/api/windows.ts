import { once } from 'node:events'
import { textsOf } from '../../../platform/extensions/manifest.ts'
import type { NativeWindow, WindowState } from '../../../platform/windows/nativeWindow.ts'
import { asRecord } from '../../util/json.ts'
import { createWindow } from '../../windows/createWindow.ts'
import { windows } from '../../windows/windows.ts'
import { CrxError, type Extension } from '../extension.ts'
import { openableUrl } from './access.ts'
import { type Caller, inNamespace } from './caller.ts'
import { emitAll } from './events.ts'
import { readOrder, tabInfo, tabsOf } from './tabList.ts'
import { openTab } from './tabs.ts'
import { trackWindow, windowInfo, windowNamed } from './windowList.ts'

const OPEN_LIMIT = 30_000
const STATES: unknown[] = ['normal', 'minimized', 'maximized', 'fullscreen'] satisfies WindowState[]

async function windowWithTabs(ext: Extension, win: NativeWindow, options: unknown) {
  if (!asRecord(options).populate) return windowInfo(win)
  await readOrder(win)
  return { ...windowInfo(win), tabs: tabsOf(win).map(tab => tabInfo(ext, tab)) }
}

function orThrow(win: NativeWindow | undefined, refusal: string): NativeWindow {
  if (!win) throw new CrxError(refusal)
  return win
}

const named = ({ win }: Caller, id: unknown) => orThrow(windowNamed(id, win), `No window with id: ${id}.`)

async function place(
  win: NativeWindow,
  { left, top, width, height }: Record<string, unknown>,
): Promise<void> {
  if ([left, top, width, height].every(value => value == null)) return
  const now = win.bounds
  await win.setBounds({
    x: Math.round(Number(left ?? now.x)),
    y: Math.round(Number(top ?? now.y)),
    width: Math.round(Number(width) || now.width),
    height: Math.round(Number(height) || now.height),
  })
}

async function create({ ext }: Caller, data: unknown) {
  const wanted = asRecord(data)
  const addresses = textsOf([wanted.url].flat()).map(url => openableUrl(ext, url))
  const win = createWindow()
  await once(win, 'loaded', { signal: AbortSignal.timeout(OPEN_LIMIT) })
  trackWindow(win)
  for (const url of addresses) await openTab(win, url)
  await place(win, wanted)
  if (wanted.state !== 'normal' && STATES.includes(wanted.state))
    await win.setState(wanted.state as WindowState)
  emitAll('windows.onCreated', windowInfo(win))
  return windowWithTabs(ext, win, { populate: true })
}

async function update(caller: Caller, id: unknown, info: unknown) {
  const win = named(caller, id)
  const wanted = asRecord(info)
  if (STATES.includes(wanted.state)) await win.setState(wanted.state as WindowState)
  await place(win, wanted)
  if (wanted.focused === true) await win.focus()
  // A window loses the focus only to another one.
  if (wanted.focused === false && win.isFocused) await windows.byLastUse()[1]?.focus()
  return windowInfo(win)
}

export const windowMethods = inNamespace('windows', {
  create,
  update,
  get: (caller, id, options) => windowWithTabs(caller.ext, named(caller, id), options),
  getCurrent: ({ ext, win }, options) => windowWithTabs(ext, orThrow(win, 'No current window.'), options),
  getLastFocused: ({ ext }, options) =>
    windowWithTabs(ext, orThrow(windows.getCurrent(), 'No window.'), options),
  getAll: ({ ext }, options) => Promise.all(windows.getAll().map(win => windowWithTabs(ext, win, options))),
  remove: (caller, id) => named(caller, id).close(),
})
