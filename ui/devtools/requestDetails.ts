import { clock } from '../../ext/clock/clock.ts'
import { curlCommand, sizeText } from '../../ext/devtools/entries.ts'
import type { NetworkEntry } from '../../messages/devtools.ts'
import { iconButton } from '../elements/iconButton.ts'
import { make } from '../elements/make.ts'
import { smallButton } from '../elements/smallButton.ts'
import { swallow } from '../util/debug.ts'
import { live } from './controls.ts'

const COPY_CURL = 'Copy as cURL (no cookies)'
const COPIED_FOR = 1500

const joined = (...parts: unknown[]) => parts.filter(Boolean).join('  ·  ')

function factsOf(entry: NetworkEntry): string {
  const { method, status, statusText, failed, type, mime, startTime, durationMs, encodedBytes, fromCache } =
    entry
  const unanswered = failed ? 'failed' : 'pending'
  return joined(
    `${method} ${status ? `${status} ${statusText}`.trim() : unanswered}`,
    `type ${type}${mime && ` (${mime})`}`,
    `started ${clock(startTime)}`,
    durationMs === null ? 'still loading' : `${durationMs} ms`,
    `${sizeText(encodedBytes)} transferred${fromCache ? ', from cache' : ''}`,
    entry.redirect && 'redirected',
    entry.mixed && 'mixed content (http on an https page)',
  )
}

/** The strip below the table. Its buttons stay while its entry changes, and so does a selection in its text. */
export function requestDetails(onClose: () => void) {
  let shown: NetworkEntry | undefined
  const lines = [make('p', 'corv-dev-url'), make('p', 'corv-dev-muted'), make('p', 'corv-dev-error')]
  const copy = (text: string) => navigator.clipboard.writeText(text)
  const curl = smallButton(
    COPY_CURL,
    () =>
      copy(curlCommand(shown!)).then(() => {
        curl.textContent = 'Copied'
        setTimeout(() => curl.replaceChildren(COPY_CURL), COPIED_FOR)
      }, swallow),
    { title: 'Secret-looking URL parameters stay REDACTED' },
  )
  const actions = make(
    'div',
    'corv-dev-row',
    curl,
    smallButton('Copy URL', () => copy(shown!.url).catch(swallow)),
    iconButton('carbon:close', 'Close details', onClose),
  )
  const element = live(make('div', 'corv-dev-details', make('div', '', ...lines), actions))
  element.hidden = true

  function show(entry: NetworkEntry | undefined): void {
    shown = entry
    element.hidden = !entry
    const reasons = entry && joined(entry.errorText, entry.blockedReason && `blocked: ${entry.blockedReason}`)
    const texts = entry ? [entry.url, factsOf(entry), reasons] : []
    for (const [at, line] of lines.entries())
      if (line.textContent !== texts[at]) line.textContent = texts[at] ?? ''
  }

  return { element, show }
}
