import { randomUUID } from 'node:crypto'
import type { FileChooserRequest } from '../../messages/windows/fileChooser.ts'
import type {
  MessageBoxOptions,
  OpenDialogOptions,
  PromptAnswer,
  PromptOptions,
  SaveDialogOptions,
} from '../../messages/windows/windows.ts'
import { platform } from '../../platform/index.ts'
import { withinLimit } from '../../platform/timeLimit.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { oneAtATime } from '../util/overlap.ts'
import { outwaitTyping } from './attention.ts'
import { createWindow, firstWindow } from './createWindow.ts'
import { chooseToOpen, chooseToSave, type ShowChooser } from './fileChooser.ts'
import { windows } from './windows.ts'

interface InWindow {
  /** The window that shows it; the current one when absent, or an app's when no browser window is open. */
  parent?: NativeWindow
}

interface Revocable extends InWindow {
  /** Takes the dialog away, as if the user had cancelled it. */
  signal?: AbortSignal
}

interface Chooser extends Revocable, Pick<FileChooserRequest, 'isForPage' | 'isUnexpected'> {}

const appWindow = () =>
  platform.windows.all().find(({ kind, isClosing }) => kind === 'appWindow' && !isClosing)

const windowFor = ({ parent }: InWindow) => parent ?? windows.getCurrent() ?? appWindow() ?? createWindow()

/** Gives the number of the chosen button. A window that closes meanwhile answers with the cancelling one. */
export async function showMessageBox({ parent, ...options }: MessageBoxOptions & InWindow): Promise<number> {
  const cancelled = options.cancelId ?? options.buttons.length - 1
  const window = windowFor({ parent })
  if (options.isUnexpected) await outwaitTyping(window)
  const answer = window.ask('showMessageBox', options).catch(() => cancelled)
  // The timers of a window that nobody sees can be a minute late.
  return options.limit ? withinLimit(answer, options.limit, cancelled) : answer
}

const warningsInTurn = oneAtATime()

/** Tells of something that the user has not asked for. Each warning waits for the one before, which it would cover. */
export const warn = (texts: Pick<MessageBoxOptions, 'title' | 'message' | 'detail'>): Promise<unknown> =>
  warningsInTurn(async () => {
    await firstWindow
    await showMessageBox({ ...texts, type: 'warning', buttons: ['OK'], isUnexpected: true })
  })

/** Asks for texts, or for a confirmation when it has no fields. Everything but OK answers the empty text. */
export async function createPrompt({
  parent,
  signal,
  ...options
}: PromptOptions & Revocable): Promise<PromptAnswer> {
  if (signal?.aborted) return ''
  const window = windowFor({ parent })
  const id = randomUUID()
  signal?.addEventListener('abort', () => window.send('endDialog', id))
  return window.ask('showPrompt', { ...options, id }).catch(() => '')
}

const chooserIn =
  ({ isForPage, isUnexpected, signal, ...options }: Chooser): ShowChooser =>
  async request => {
    if (signal?.aborted) return []
    const window = windowFor(options)
    signal?.addEventListener('abort', () => window.send('endDialog', request.session))
    return window.ask('showFileChooser', { ...request, isForPage, isUnexpected }).catch(() => [])
  }

/** Gives the chosen paths; none after a cancel. */
export const showOpenDialog = ({
  parent,
  isForPage,
  isUnexpected,
  signal,
  ...options
}: OpenDialogOptions & Chooser): Promise<string[]> =>
  chooseToOpen(options, chooserIn({ parent, isForPage, isUnexpected, signal }))

/** Gives the chosen path, about which the user was asked if a file is there already; nothing after a cancel. */
export const showSaveDialog = ({
  parent,
  isForPage,
  isUnexpected,
  signal,
  ...options
}: SaveDialogOptions & Chooser): Promise<string | undefined> =>
  chooseToSave(options, chooserIn({ parent, isForPage, isUnexpected, signal }))
