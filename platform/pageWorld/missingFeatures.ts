/**
 * The engine offers a guest handles to the user's files, and then refuses every call for one. The window that it grants
 * for a site's player it closes at once, and the player is gone. A site that does not find these does without them, as it
 * must in other browsers: it takes file inputs and downloads, which work, and leaves the player in the page.
 */
const MISSING = [
  'showOpenFilePicker',
  'showSaveFilePicker',
  'showDirectoryPicker',
  'documentPictureInPicture',
]

export function hideMissingFeatures(): void {
  for (const name of MISSING) Reflect.deleteProperty(window, name)
  Reflect.deleteProperty(DataTransferItem.prototype, 'getAsFileSystemHandle')
}

/** The engine offers them to every page, for the sake of the window around it. */
const OF_THE_WINDOW = ['maximize', 'minimize', 'restore', 'setResizable', 'onmove']

export function hideWindowControls(): void {
  for (const name of OF_THE_WINDOW) Reflect.deleteProperty(window, name)
}
