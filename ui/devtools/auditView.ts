import { clock } from '../../ext/clock/clock.ts'
import { sectionTitle } from '../../ext/devtools/findings.ts'
import type { AuditItem, AuditReport, AuditSection, AuditStatus } from '../../messages/devtools.ts'
import { make } from '../elements/make.ts'
import { smallButton } from '../elements/smallButton.ts'
import { tasks } from '../tabState/tabState.ts'
import { ipc, refusal } from '../util/ipc.ts'
import { webviews } from '../webviews/webviews.ts'
import { live } from './controls.ts'

const INTRODUCTION =
  'Checks alt text, link and button names, form labels, headings, text contrast, title and meta tags, console errors, failed requests and mixed content.'
const STATUS_WORDS: Record<AuditStatus, [one: string, counted: string]> = {
  fail: ['Fail', 'failing'],
  warn: ['Warn', 'warnings'],
  pass: ['Pass', 'passing'],
}

const chip = (status: string, text: string) => make('span', `corv-dev-chip ${status}`, text)
const muted = (text: string) => make('p', 'corv-dev-muted', text)

function itemRow({ level, message, detail, selector }: AuditItem, tabId: string): HTMLElement {
  const words = make('div', '', make('p', level, message))
  if (detail) words.append(Object.assign(make('p', 'corv-dev-detail', detail), { title: detail }))
  const row = make('div', 'corv-dev-finding', words)
  const show = () => ipc.send('devtools:highlight', { tabId, selector })
  if (selector)
    row.append(smallButton('Show', show, { title: `Scroll to and outline this element: ${selector}` }))
  return row
}

function sectionBox(section: AuditSection, tabId: string): HTMLElement {
  const { status, note, items, more } = section
  const box = make(
    'details',
    '',
    make('summary', '', chip(status, STATUS_WORDS[status][0]), sectionTitle(section)),
  )
  box.open = status !== 'pass'
  if (note) box.append(muted(note))
  box.append(...items.map(item => itemRow(item, tabId)))
  if (more > 0) box.append(muted(`... and ${more} more`))
  return box
}

export function auditView() {
  const audits = new Map<string | null, AuditReport | { error: string }>()
  const introduction = muted(INTRODUCTION)
  const summary = live(make('div', 'corv-dev-summary'))
  const results = make('div', 'corv-dev-sheet', introduction)
  const start = smallButton('Run audit', run, { title: 'Audit the current page' })
  start.classList.add('primary')

  function render(): void {
    const tabId = webviews.selectedId
    const report = audits.get(tabId)
    summary.replaceChildren()
    if (!report || !tabId) {
      if (!results.contains(introduction)) results.replaceChildren(muted('Run an audit to check this page.'))
    } else if ('error' in report) {
      results.replaceChildren(make('p', 'corv-dev-error', `Could not audit this page: ${report.error}`))
    } else {
      for (const [status, [, word]] of Object.entries(STATUS_WORDS))
        summary.append(chip(status, `${report.counts[status as AuditStatus]} ${word}`))
      summary.append(make('span', 'corv-dev-detail', `${clock(report.time)}  ${report.url}`))
      results.replaceChildren(...report.sections.map(section => sectionBox(section, tabId)))
    }
  }

  async function run(): Promise<void> {
    const tabId = webviews.selectedId
    if (!tabId || start.ariaDisabled) return
    // A button that is really disabled loses the keyboard.
    start.ariaDisabled = 'true'
    summary.textContent = 'Auditing...'
    audits.set(tabId, await ipc.invoke('devtools:audit', { tabId }).catch(refusal))
    start.ariaDisabled = null
    if (tabId === webviews.selectedId) render()
  }

  tasks.on('tab-destroyed', tabId => audits.delete(tabId))
  return { content: [make('div', 'corv-dev-toolbar', start, summary), results], render, run }
}
