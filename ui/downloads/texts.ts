import type { DownloadEntry, DownloadState } from '../../messages/downloads.ts'
import { sizeText } from '../util/sizeText.ts'

const STATE_TEXT: Record<DownloadState, string> = {
  completed: 'Done',
  interrupted: 'Failed',
  cancelled: 'Cancelled',
  progressing: 'Downloading',
}

/** For the list; empty for no bytes. */
export const fmtBytes = (bytes: number): string => (bytes ? sizeText(bytes, 'TB') : '')

export function fmtDate(ms: number, now = new Date()): string {
  if (!ms) return ''
  const date = new Date(ms)
  const time = date.toLocaleTimeString(undefined, { hour: 'numeric', minute: '2-digit' })
  const yesterday = new Date(now.getFullYear(), now.getMonth(), now.getDate() - 1)
  if (date.toDateString() === now.toDateString()) return `Today ${time}`
  if (date.toDateString() === yesterday.toDateString()) return `Yesterday ${time}`
  const year = date.getFullYear() === now.getFullYear() ? undefined : 'numeric'
  return `${date.toLocaleDateString(undefined, { month: 'short', day: 'numeric', year })} ${time}`
}

function stateText({ state, exists, received, total }: DownloadEntry): string {
  if (state === 'completed' && exists === false) return 'File deleted'
  if (state !== 'progressing') return STATE_TEXT[state]
  return `${STATE_TEXT[state]}, ${fmtBytes(received) || '0 B'}${total ? ` of ${fmtBytes(total)}` : ''}`
}

export function factsOf(entry: DownloadEntry): string {
  const size = entry.state === 'completed' ? fmtBytes(entry.total || entry.received) : ''
  return [stateText(entry), size, fmtDate(entry.endedAt || entry.startedAt)].filter(Boolean).join(' · ')
}
