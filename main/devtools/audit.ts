import { isBad, sizeText } from '../../ext/devtools/entries.ts'
import { addFinding, newSection, sectionTitle } from '../../ext/devtools/findings.ts'
import { redactUrl } from '../../ext/devtools/redact.ts'
import type { AuditReport, AuditSection, AuditStatus, NetworkEntry } from '../../messages/devtools.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import { tabCapturing, tabLogs } from './capture.ts'
import { askPage } from './pageScript.ts'
import { publicText, type TabLog } from './tabLog.ts'

const LARGE_IMAGE = 300 * 1024
const MAX_TEXT = 29_000

const finding = (message: string, detail: string) => () => ({
  message,
  selector: '',
  detail: detail.slice(0, 300),
})

function consoleSection(log: TabLog | undefined): AuditSection {
  const section = newSection('console', 'Console errors')
  const errors = log?.consoleErrors ?? []
  for (const { message, source } of errors) addFinding(section, 'fail', finding(message, source), 10)
  section.note = `${errors.length} console error(s) since this page started loading.`
  return section
}

function networkSection(requests: NetworkEntry[], isCapturing: boolean, isLate = false): AuditSection {
  const section = newSection('network', 'Failed requests')
  const failed = requests.filter(isBad)
  for (const { method, status, type, errorText, url } of failed) {
    const message = `${method} ${status || 'ERR'} ${type}${errorText && ` (${errorText})`}`
    addFinding(section, 'fail', finding(message, url), 20)
  }
  const lateness = isLate ? ' (capture started after the page loaded)' : ''
  section.note =
    isCapturing || requests.length > 0
      ? `${failed.length} failed of ${requests.length} request(s) captured for this page${lateness}.`
      : 'Network capture is off, so failed requests were not checked.'
  return section
}

/** Reads the page, and adds what its tab's log knows of the same load. */
export async function runAudit(page: PageView | undefined, tabId: string): Promise<AuditReport> {
  // While a tab waits for its first page, it has an empty document.
  if (!page || (!page.url && page.isLoading())) throw new Error('This tab has no loaded page.')
  const [, scheme] = /^(zuli|chrome|chrome-extension|devtools):/i.exec(page.url) ?? []
  if (scheme) throw new Error(`Browser pages (${scheme}:) cannot be audited.`)
  const { url } = page
  const found = await askPage(page, 'audit', url)
  if (!found?.sections) throw new Error('The audit script did not return a report.')
  for (const section of found.sections) {
    section.note = publicText(section.note)
    for (const item of section.items) item.detail = publicText(item.detail)
  }

  const log = tabLogs.get(tabId)
  const requests = log?.currentEntries ?? []
  const [images, mixed] = [found.sections[0]!, found.sections.at(-1)!]
  for (const { type, encodedBytes, url, mixed: isMixed } of requests) {
    if (type === 'image' && encodedBytes > LARGE_IMAGE)
      addFinding(images, 'warn', finding(`Image download is ${sizeText(encodedBytes)} (over 300 KB)`, url))
    if (isMixed)
      addFinding(mixed, 'fail', finding(`Insecure http: request from an https page (${type})`, url))
  }
  const logged = [consoleSection(log), networkSection(requests, tabCapturing(tabId), log?.late)]
  const sections = [...found.sections.slice(0, -1), ...logged, mixed]
  const count = (wanted: AuditStatus) => sections.filter(({ status }) => status === wanted).length
  const counts = { fail: count('fail'), warn: count('warn'), pass: count('pass') }
  return { url: redactUrl(url), title: found.title, sections, counts, time: Date.now() }
}

function sectionLines(section: AuditSection): string[] {
  const { status, note, items, more } = section
  return [
    `[${status.toUpperCase()}] ${sectionTitle(section)}`,
    note && `  ${note}`,
    ...items.map(
      ({ level, message, detail, selector }) =>
        `  - ${level.toUpperCase()} ${message}${detail && `  | ${detail}`}${selector && `  @ ${selector}`}`,
    ),
    more > 0 ? `  ... and ${more} more` : '',
  ].filter(Boolean)
}

export const auditText = ({ url, title, sections }: AuditReport): string =>
  [`URL: ${url}`, `Title: ${title}`, '', ...sections.flatMap(sectionLines)].join('\n').slice(0, MAX_TEXT)
