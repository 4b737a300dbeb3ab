import { searchbar } from '../searchbar/searchbar.ts'
import { swallow } from '../util/debug.ts'
import { ipc } from '../util/ipc.ts'
import { urlParser } from '../util/urlParser.ts'
import { webviews } from '../webviews/webviews.ts'

/** How far the window's recording has come. */
export interface Progress {
  count: number
  /** Of the latest step. */
  label: string
}

let progress: Progress | undefined
let show: ((progress: Progress | undefined) => void) | undefined

function set(now: Progress | undefined): void {
  progress = now
  document.getElementById('agent-button')?.classList.toggle('recording', now !== undefined)
  show?.(now)
}

/** The window's part in a recording, which goes on whether or not the agent's panel is there. */
export const recording = {
  set,

  /** Called at once, and with every change. */
  showWith(listener: NonNullable<typeof show>): void {
    show = listener
    listener(progress)
  },

  initialize(): void {
    ipc.on('skills:event', event => event.kind === 'recorded' && set(event))
    searchbar.events.on('url-selected', ({ url, background }) => {
      // An address for a tab behind leaves the recorded one where it is.
      if (progress && !background) ipc.send('skills:typedUrl', urlParser.parse(url))
    })
    webviews.bindEvent('history-step', (tabId, url) => {
      if (progress && tabId === webviews.selectedId) ipc.send('skills:typedUrl', url)
    })
    // The interface may have been started anew in the middle of one.
    ipc
      .invoke('skills:isRecording')
      .then(state => state.recording && set({ count: state.count, label: '' }))
      .catch(swallow)
  },
}
