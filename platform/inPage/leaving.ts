import { receive, send } from './line.ts'
import { hasUnsavedWork } from './memory.ts'

/** A page that was never used may not ask; one without a worker is kept by holding the next one's request. */
function needsAskingAhead(): boolean {
  try {
    return navigator.userActivation.hasBeenActive && Boolean(navigator.serviceWorker?.controller)
  } catch {
    // A sandboxed page has no worker, and may not ask for it.
    return false
  }
}

function repeat({ navigationType, destination, sourceElement }: NavigateEvent): void {
  const { requestSubmit } = HTMLFormElement.prototype
  const button = sourceElement instanceof HTMLButtonElement || sourceElement instanceof HTMLInputElement
  if (button && sourceElement.form) requestSubmit.call(sourceElement.form, sourceElement)
  else if (sourceElement instanceof HTMLFormElement) HTMLFormElement.prototype.submit.call(sourceElement)
  else if (navigationType === 'reload') location.reload()
  else if (navigationType === 'replace') location.replace(destination.url)
  else location.assign(destination.url)
}

/**
 * The engine lets every page go, whatever it says before it is unloaded, and what a service worker answers makes no
 * request that could be held. So such a page is asked before the load begins, in place of the engine's own question.
 */
export function askBeforeLeaving(): void {
  const { navigation } = window
  if (!navigation) return
  let isAsked = false
  let isRouter = false
  let stopped: NavigateEvent | undefined

  addEventListener(
    'beforeunload',
    event => {
      if (!event.isTrusted || !isAsked) return
      isAsked = false
      event.stopImmediatePropagation()
    },
    true,
  )
  navigation.addEventListener('currententrychange', () => {
    isAsked = false
    // It keeps its links within the document, and that is known only after our turn.
    isRouter ||= navigation.transition !== null
  })
  navigation.addEventListener('navigate', event => {
    const staysHere = event.destination.sameDocument || event.downloadRequest !== null || isRouter
    // The way out of a tab that is closed already.
    if (event.destination.url === 'about:blank') return
    if (isAsked || staysHere || !event.cancelable || event.defaultPrevented || !needsAskingAhead()) return
    isAsked = !hasUnsavedWork()
    if (isAsked) return
    event.preventDefault()
    stopped = event
    send({ type: 'mayLeave' })
  })
  for (const type of ['pointerup', 'keyup']) {
    addEventListener(type, () => needsAskingAhead() && send({ type: 'hasWorker' }), true)
  }

  receive('hasUnsavedWork', ({ offset }) => {
    stopped = undefined
    const index = (navigation.currentEntry?.index ?? 0) + offset
    if (offset !== 0 && navigation.entries()[index]?.sameDocument) return false
    isAsked = !hasUnsavedWork()
    return !isAsked
  })
  receive('leave', () => {
    isAsked = true
    if (stopped) repeat(stopped)
    stopped = undefined
  })
}
