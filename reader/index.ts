import { createReaderDecision } from '../ext/readerView/readerDecision.ts'
import type { ReaderActions } from '../messages/viewers.ts'
import { startLanguage } from '../pages/shared/language.ts'
import { askProgram } from '../pages/shared/program.ts'
import { settings } from '../pages/shared/settings.ts'
import { documentAddress, loadDocument, markShown } from '../pages/shared/viewer/document.ts'
import { byId, startSettingsMenu, startThemes } from '../pages/shared/viewer/settingsMenu.ts'
import { extractArticle, parsePage } from './article.ts'
import { articleBlock, noticeBlock, printArticle, setFrameTheme, showInFrame } from './articleFrame.ts'
import { decodePage } from './decode.ts'
import { extractAndShowNavigation } from './siteNavigation.ts'
import { applySiteWorkarounds } from './siteWorkarounds.ts'

/** The window leaves reader view: it knows whether the tab may remember that. */
function startBackLink({ href }: URL): void {
  const link = byId<HTMLAnchorElement>('backtoarticle-link')
  link.href = href
  link.addEventListener('click', event => {
    event.preventDefault()
    askProgram({ message: 'exitReaderView' })
  })
}

/** Asks once whether the site's articles should always open here; the check box changes the answer, which is kept. */
function startAutomaticReader({ href }: URL): void {
  const readerDecision = createReaderDecision(settings)
  const box = byId<HTMLInputElement>('auto-reader-checkbox')
  const decide = (opensInReader: boolean) => readerDecision.setDomainStatus(href, opensInReader)

  byId('auto-reader').hidden = false
  settings.listen('readerData', () => {
    const status = readerDecision.getDomainStatus(href)
    byId('auto-redirect-banner').hidden = status !== undefined
    box.checked = status === true
  })
  byId('auto-redirect-yes').addEventListener('click', () => decide(true))
  byId('auto-redirect-no').addEventListener('click', () => decide(false))
  box.addEventListener('change', () => decide(box.checked))
}

async function readArticle(asked: URL): Promise<HTMLElement> {
  const { bytes, contentType, url } = await loadDocument()
  const address = new URL(url)
  const page = parsePage(decodePage(bytes, contentType), address)
  applySiteWorkarounds(page, address.hostname)
  extractAndShowNavigation(page, address, byId('site-nav-links'))
  const article = extractArticle(page, address)
  if (!article) return noticeBlock('No article found.')

  document.title = article.title || `Reader View | ${asked}`
  askProgram({ message: 'articleFound' })
  return articleBlock(article, address.hostname)
}

async function showArticle(address: URL): Promise<void> {
  const block = await readArticle(address).catch(error => {
    console.warn('request failed with error', error)
    document.title = `Reader View | ${address}`
    return noticeBlock('Failed to load article.')
  })
  await showInFrame(block)
  markShown()
}

startLanguage()
startThemes({ day: 'readerDayTheme', night: 'readerNightTheme' }, setFrameTheme)
const shown = documentAddress && showArticle(documentAddress)
const actions: ReaderActions = {
  printArticle,
  offerAutomaticReader: () => documentAddress && startAutomaticReader(documentAddress),
  async startFindInPage() {
    const isMissing = document.body.ariaBusy !== null
    await shown
    return isMissing
  },
}
Object.assign(globalThis, { parentProcessActions: actions })
if (documentAddress) {
  startBackLink(documentAddress)
  startSettingsMenu()
}
