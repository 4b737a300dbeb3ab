import { cleanText } from '../../ext/cleanText.ts'
import type { Update } from '../../messages/updates.ts'
import type { MessageBoxOptions } from '../../messages/windows/windows.ts'

const TITLE = 'Corvella update'
const MEGABYTE = 1024 * 1024

export const OFFER_ANSWERS = ['download', 'notes', 'later'] as const

const humanSize = (bytes: number) =>
  bytes >= MEGABYTE ? `${(bytes / MEGABYTE).toFixed(1)} MB` : `${Math.max(Math.round(bytes / 1024), 1)} KB`

/** Its buttons stand in the order of `OFFER_ANSWERS`. */
export function availableDialog(update: Update, running: string): MessageBoxOptions {
  const { version, critical, releaseHeadline, downloadUrl, downloadSize } = update
  const size = downloadSize > 0 ? ` The download is ${humanSize(downloadSize)}.` : ''
  const advice = downloadUrl
    ? 'Run the downloaded installer to update; your tabs, passwords and settings are kept.'
    : 'Download it from the Corvella website.'
  return {
    type: critical ? 'warning' : 'info',
    title: TITLE,
    message: `${critical ? 'Important security update: ' : ''}Corvella ${version} is available`,
    detail: `${cleanText(releaseHeadline, 160)}\n\nYou have version ${running}.${size}\n${advice}`.trim(),
    buttons: [downloadUrl ? 'Download' : 'Open download page', "What's new", 'Later'],
  }
}

export const currentDialog = (running: string): MessageBoxOptions => ({
  type: 'info',
  title: TITLE,
  message: 'Corvella is up to date',
  detail: `Version ${running} is the newest version.`,
  buttons: ['OK'],
})

export const errorDialog = (error: string, message = "Couldn't check for updates"): MessageBoxOptions => ({
  type: 'warning',
  title: TITLE,
  message,
  detail:
    cleanText(error, 300) ||
    'The Corvella download site could not be reached. Check your connection and try again.',
  buttons: ['OK'],
})
