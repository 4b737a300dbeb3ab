import type { ExtensionError, ExtensionSummary } from '../../messages/extensions.ts'
import { make } from '../elements/make.ts'
import { data, renderAll } from './extensionData.ts'

/** What the user has opened and begun in the manager. It lasts as long as the window. */
export const view = {
  openDetails: new Set<string>(),
  openErrors: new Set<string>(),
  /** The extension whose removal has to be confirmed. */
  confirmRemove: undefined as string | undefined,
  isNewFormOpen: false,
  /** What runs: the name of an action, with the extension's id after a colon. */
  busy: new Set<string>(),
  /** Errors up to this time are hidden, by id. */
  clearedBefore: new Map<string, number>(),
}

const messageLine = Object.assign(make('p', 'ext-message'), { role: 'status' })

export const message = {
  element: messageLine,
  /** Stays until the next one. */
  say(text: string, isError = false): void {
    messageLine.textContent = text
    messageLine.classList.toggle('is-error', isError)
  },
}

/** The same action does not start twice; then there is no result. */
export async function withBusy<Result>(key: string, run: () => Promise<Result>): Promise<Result | undefined> {
  if (view.busy.has(key)) return undefined
  view.busy.add(key)
  renderAll()
  try {
    return await run()
  } finally {
    view.busy.delete(key)
    renderAll()
  }
}

export const byId = (id: string): ExtensionSummary | undefined => data.extensions.find(each => each.id === id)

const visible = (id: string, errors: ExtensionError[]) =>
  errors.filter(({ time }) => time > (view.clearedBefore.get(id) ?? Number.NEGATIVE_INFINITY))

export const visibleErrors = ({ id, errors }: ExtensionSummary): ExtensionError[] => visible(id, errors)
export const visibleUnverified = ({ id, unverifiedErrors }: ExtensionSummary): ExtensionError[] =>
  visible(id, unverifiedErrors)
