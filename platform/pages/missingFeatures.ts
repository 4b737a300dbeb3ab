import type { Session } from '../protocol/session.ts'

/**
 * The engine offers handles to the user's files in a guest, and then refuses every call for one. A site that does not
 * find these functions takes file inputs and downloads, as it must in other browsers, and those work.
 */
const HIDE = `delete window.showOpenFilePicker
delete window.showSaveFilePicker
delete window.showDirectoryPicker
delete DataTransferItem.prototype.getAsFileSystemHandle`

export function hideMissingFeatures(session: Session): void {
  session.tell('Page.addScriptToEvaluateOnNewDocument', { source: HIDE, runImmediately: true })
}
