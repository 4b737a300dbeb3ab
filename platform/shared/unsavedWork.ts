/**
 * Asks the document as the engine does before it unloads one, but leaves it where it is. One that the user has not
 * touched may not ask them.
 */
export function hasUnsavedWork(): boolean {
  if (!navigator.userActivation.hasBeenActive) return false
  const event = document.createEvent('BeforeUnloadEvent')
  event.initEvent('beforeunload', false, true)
  return !dispatchEvent(event) || event.returnValue !== ''
}
