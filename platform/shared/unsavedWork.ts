/** Asks the document as the engine does before it unloads one, but leaves it where it is. */
export function wouldAsk(): boolean {
  const event = document.createEvent('BeforeUnloadEvent')
  event.initEvent('beforeunload', false, true)
  return !dispatchEvent(event) || event.returnValue !== ''
}

/** One that the user has not touched may not ask them. */
export const hasUnsavedWork = (): boolean => navigator.userActivation.hasBeenActive && wouldAsk()
