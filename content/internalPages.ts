import type { PostedNotice, PostedRequest } from '../messages/internalPages.ts'

/** The way between one of the browser's own pages and the program; a page of the web has none. */
export function bridgeInternalPages(): void {
  if (!corvellaPage.isInternal) return

  addEventListener('message', ({ source, origin, data }) => {
    if (source === window && origin === location.origin && typeof data?.message === 'string') passOn(data)
  })

  const post = (notice: PostedNotice) => postMessage(notice, location.origin)
  corvellaPage.on('receiveSettingsData', settings => post({ message: 'receiveSettingsData', settings }))
  corvellaPage.on('settingSaved', key => post({ message: 'settingSaved', key }))
  corvellaPage.on('documentPart', part => post({ message: 'documentPart', ...part }))
  corvellaPage.on('translation-request', request => post({ message: 'translation-request', ...request }))
}

function passOn(request: PostedRequest): void {
  switch (request.message) {
    case 'setSetting':
      corvellaPage.send('setSetting', { key: request.key, value: request.value })
      break
    case 'loadAddress':
    case 'downloadFile':
      corvellaPage.send(request.message, request.url)
      break
    case 'translationServiceStarted':
      corvellaPage.send(request.message, request.isReady)
      break
    case 'translation-response':
      corvellaPage.send(request.message, { session: request.session, translatedText: request.translatedText })
      break
    case 'getSettingsData':
    case 'readDocument':
    case 'articleFound':
    case 'exitReaderView':
    case 'showBrowserImport':
    case 'showClaudeCodeSetup':
    case 'showClearBrowsingData':
    case 'showCredentialList':
    case 'showExtensions':
    case 'showPageBotSettings':
    case 'showSiteSettings':
    case 'showUserscriptDirectory':
      corvellaPage.send(request.message)
      break
  }
}
