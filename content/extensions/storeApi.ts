/**
 * The engine lets the pages of the Chrome Web Store install and manage extensions, past our own list and question. It
 * gives the functions back whenever an extension is loaded, but for names that can't be redefined.
 */
export function removeStoreApi(): void {
  const { chrome } = window as { chrome?: object }
  for (const name of ['webstorePrivate', 'management']) {
    if (chrome && name in chrome)
      Object.defineProperty(chrome, name, { value: undefined, configurable: false, writable: false })
  }
}
