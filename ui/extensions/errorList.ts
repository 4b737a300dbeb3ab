import type { ExtensionError } from '../../messages/extensions.ts'
import { make } from '../elements/make.ts'
import { startRecord } from '../util/ipc.ts'

const SEPARATOR = '  ·  '

function formatTime(time: number): string {
  const date = new Date(time)
  const isToday = date.toDateString() === new Date().toDateString()
  return isToday ? date.toLocaleTimeString(startRecord.language) : date.toLocaleString(startRecord.language)
}

function placeOf({ url = '', line }: ExtensionError): string {
  const file = url.replace(/^chrome-extension:\/\/[a-p]{32}\//, '')
  return file && line ? `${file}:${line}` : file
}

function errorRow(error: ExtensionError): HTMLElement {
  const { message, source, time, count = 1 } = error
  const facts = [source, placeOf(error), formatTime(time), count > 1 ? `x${count}` : ''].filter(Boolean)
  return make('li', '', make('pre', '', message), make('p', 'corv-sd-muted', facts.join(SEPARATOR)))
}

/** The newest first. */
export const errorList = (errors: ExtensionError[], most: number, className = ''): HTMLElement =>
  make('ul', `ext-errors ${className}`, ...errors.slice(-most).reverse().map(errorRow))
