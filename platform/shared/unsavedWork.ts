/** Asks the document as the engine does before it unloads one, but leaves it where it is. */
export function hasUnsavedWork(): boolean {
  const event = document.createEvent('BeforeUnloadEvent')
  event.initEvent('beforeunload', false, true)
  return !dispatchEvent(event) || event.returnValue !== ''
}
