import { hostAndPortOf } from '../../ext/addresses.ts'
import { make } from '../elements/make.ts'
import { statusLine as plainStatusLine, type StatusLine } from '../elements/statusLine.ts'

export const row = (...content: Node[]): HTMLElement => make('div', 'tools-row', ...content)

/** Takes no room until it has something to say. */
export const statusLine = (): StatusLine => plainStatusLine('tools-status')

/** A cancelled dialog says nothing. */
export function saySaved(
  { say }: StatusLine,
  answer: { path?: string; error?: string; canceled?: true },
): void {
  if (answer.path) say(`Saved to ${answer.path}`)
  else if (answer.error) say(answer.error, true)
}

export const hostOrPage = (url = ''): string => hostAndPortOf(url) || 'page'
