/**
 * The engine offers handles to the user's files in a guest, and then refuses every call for one. A site that does not
 * find these functions takes file inputs and downloads, as it must in other browsers, and those work.
 */
export function hideMissingFeatures(): void {
  for (const name of ['showOpenFilePicker', 'showSaveFilePicker', 'showDirectoryPicker']) {
    Reflect.deleteProperty(window, name)
  }
  Reflect.deleteProperty(DataTransferItem.prototype, 'getAsFileSystemHandle')
}

/** The engine offers them to every page, for the sake of the window around it. */
const OF_THE_WINDOW = ['maximize', 'minimize', 'restore', 'setResizable', 'onmove']

export function hideWindowControls(): void {
  for (const name of OF_THE_WINDOW) Reflect.deleteProperty(window, name)
}
