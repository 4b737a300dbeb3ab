import { swallow } from '../../platform/debug.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import type { Download } from '../../platform/services/download.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { outwaitTyping, whenShown } from '../windows/attention.ts'

/** So many downloads of one page may wait for the user. */
const MAX_WAITING = 5
/** A download that was allowed counts for so long before it has begun; some never do. */
const BEGINS_WITHIN = 5000

interface PageState {
  waiting: Set<Download>
  /** When each of those that have not begun was allowed. */
  allowedAt: number[]
  /** It has asked for more than its share, and gets nothing until the user turns to it. */
  isFlooding: boolean
  /** The user has refused one download of the flood, and with it all. */
  isRefused: boolean
}

interface SaveDialog {
  /** The user has done something in the page for the file, and waits for it wherever they have gone since. */
  isUsers: boolean
  /** Where it would come up now. */
  window(): NativeWindow | undefined
  /** Gives the place that the user chose, or nothing. The signal takes the question back. */
  show(isUnexpected: boolean, signal: AbortSignal): Promise<string | undefined>
}

/**
 * A download outlives the document that began it, and a tab that is closed in front. A tab without any document was
 * opened for the file, by a page that may be hidden itself, or by the user.
 */
const isBehind = (page: PageView | undefined): page is PageView =>
  page !== undefined && !page.window && !page.isDestroyed && (page.url !== '' || isBehind(page.opener))

/** The tabs in which the user can be asked. */
const tabsOf = (page: PageView): PageView[] => (page.url === '' && page.opener ? [page, page.opener] : [page])

/** Asks in each window for the place of one download after the other, and keeps a page from burying it in questions. */
export function createSaveQueue(onFlood: (page: PageView) => void) {
  const states = new WeakMap<PageView, PageState>()
  const lastTurns = new WeakMap<NativeWindow, Promise<unknown>>()

  function stateOf(page: PageView): PageState {
    const known = states.get(page)
    if (known) return known
    const state: PageState = { waiting: new Set(), allowedAt: [], isFlooding: false, isRefused: false }
    const forgive = () => {
      state.isFlooding = state.isRefused = false
    }
    page.on('input-event', forgive)
    page.on('before-input-event', ({ type, key }) => type === 'keyDown' && key === 'Enter' && forgive())
    page.on('did-navigate', forgive)
    states.set(page, state)
    return state
  }

  return {
    mayStart(page: PageView): boolean {
      const state = stateOf(page)
      if (state.isFlooding) return false
      state.allowedAt = state.allowedAt.filter(time => Date.now() - time < BEGINS_WITHIN)
      state.isFlooding = state.waiting.size + state.allowedAt.length >= MAX_WAITING
      if (state.isFlooding) onFlood(page)
      else state.allowedAt.push(Date.now())
      return !state.isFlooding
    },

    hasWaiting: (page: PageView): boolean => (states.get(page)?.waiting.size ?? 0) > 0,

    add(download: Download, page: PageView | undefined, dialog: SaveDialog): void {
      const state = page && stateOf(page)
      state?.allowedAt.shift()
      state?.waiting.add(download)

      const isHeldBack = () => !dialog.isUsers && isBehind(page)

      /** The user has done something else between the click for the file and the dialog. */
      let isUnexpected = false

      /** Asks for as long as the tab is in front. Gives whether it was left without an answer. */
      async function choosePlace(): Promise<boolean> {
        const left = new AbortController()
        const onHidden = () => isBehind(page) && left.abort()
        const tabs = page ? tabsOf(page) : []
        for (const tab of tabs) tab.on('hidden', onHidden)
        const path = await dialog.show(isUnexpected, left.signal)
        for (const tab of tabs) tab.off('hidden', onHidden)

        if (path !== undefined) download.saveTo(path)
        else if (left.signal.aborted) return true
        else {
          download.cancel()
          if (state) state.isRefused = state.isFlooding
        }
        return false
      }

      /** A tab that isn't shown holds up no other, and can be left again before its dialog comes. */
      async function takeTurn(): Promise<void> {
        while (page && isHeldBack()) {
          isUnexpected = true
          const tabs = tabsOf(page)
          await Promise.race(tabs.map(whenShown))
          // Over the tab in use nobody would know whose file it is. The list of downloads can fetch it again.
          if (tabs.some(tab => tab.isDestroyed)) return void download.fail('Its tab was closed.')
        }
        const window = dialog.window()
        const turn = Promise.resolve(window && lastTurns.get(window)).then(async () => {
          if (window && (await outwaitTyping(window))) isUnexpected = true
          if (isHeldBack() || dialog.window() !== window) return true
          isUnexpected ||= isBehind(page)
          if (state?.isRefused) download.cancel()
          else if (download.isOver || download.failure) download.fail()
          else return choosePlace()
          return false
        })
        if (window) lastTurns.set(window, turn.catch(swallow))
        if (await turn) await takeTurn()
      }

      takeTurn()
        .catch(error => void download.fail(error.message))
        .finally(() => state?.waiting.delete(download))
    },
  }
}
