import type { MessageBoxOptions, PromptAnswer, PromptOptions } from '../messages/windows.ts'
import type { NativeWindow } from '../platform/windows/nativeWindow.ts'
import { createWindow, windows } from './windows.ts'

interface InWindow {
  /** The window that shows it; the current one when absent. */
  parent?: NativeWindow
}

const windowFor = ({ parent }: InWindow) => parent ?? windows.getCurrent() ?? createWindow()

/** Gives the number of the chosen button. A window that closes meanwhile answers with the cancelling one. */
export async function showMessageBox({ parent, ...options }: MessageBoxOptions & InWindow): Promise<number> {
  const cancelled = options.cancelId ?? options.buttons.length - 1
  return windowFor({ parent })
    .ask('showMessageBox', options)
    .catch(() => cancelled)
}

/** Asks for texts, or for a confirmation when it has no fields. Everything but OK answers the empty text. */
export async function createPrompt({ parent, ...options }: PromptOptions & InWindow): Promise<PromptAnswer> {
  return windowFor({ parent })
    .ask('showPrompt', options)
    .catch(() => '')
}
