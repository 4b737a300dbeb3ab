import type { LinkScope } from '../../messages/appWindow.ts'

/**
 * Keeps the links of an app's page inside the app. The decision falls here, as a page that a service worker answers
 * makes no request. A redirect, a form that posts and the history lead on in the window: the bar shows where it is.
 */
export function keepAppLinks(): void {
  // An error page leads on to the address that it stands for, wherever a sign-in had gone.
  const isErrorPage = corvellaPage.isInternal && location.pathname.startsWith('/pages/error/')
  if (!corvellaPage.isTopFrame || isErrorPage) return
  let scope: LinkScope | undefined
  corvellaPage.on('app-links', given => {
    scope = given
  })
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
