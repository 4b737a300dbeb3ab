import type { LinkScope } from '../../messages/appWindow.ts'

/** Its answer is shown in a window of its own. */
const FORM_FOR_WINDOW = ':is([method=post i], :has([formmethod=post i])):is([target], :has([formtarget]))'

function noteForm({ isTrusted, target }: Event): void {
  // A form's fields can hide its own functions.
  const isForWindow = Element.prototype.matches.call(target, FORM_FOR_WINDOW)
  if (isTrusted && isForWindow) corvellaPage.send('app-form-sent')
}

/**
 * Keeps the links of an app's page inside the app. The decision falls here, as a page that a service worker answers
 * makes no request. A redirect, a form that posts and the history lead on in the window: the bar shows where it is.
 */
export function keepAppLinks(): void {
  // An error page leads on to the address that it stands for, wherever a sign-in had gone.
  const isErrorPage = corvellaPage.isInternal && location.pathname.startsWith('/pages/error/')
  if (isErrorPage) return
  let scope: LinkScope | undefined
  corvellaPage.on('app-links', given => {
    scope = given
    addEventListener('formdata', noteForm, { capture: true })
  })
  if (!corvellaPage.isTopFrame) return
  const keep = (event: NavigateEvent) => {
    const { destination, navigationType, downloadRequest, formData } = event
    const isLink = navigationType === 'push' || navigationType === 'replace'
    if (!scope || !isLink || !event.cancelable || destination.sameDocument || downloadRequest !== null) return
    if (destination.url === 'about:blank') return
    const { protocol, origin, pathname } = new URL(destination.url)
    const isWeb = protocol === 'https:' || protocol === 'http:'
    if (isWeb && (formData || (origin + pathname).startsWith(scope.within ?? ''))) return
    event.preventDefault()
    if (isWeb) corvellaPage.send('app-link-left', destination.url)
  }
  // Before the page is asked whether it has unsaved work, as it stays.
  window.navigation?.addEventListener('navigate', keep, { capture: true })
}
