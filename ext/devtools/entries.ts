import type { LogFilters, NetworkEntry } from '../../messages/devtools.ts'

export function sizeText(bytes: number): string {
  if (!bytes) return '-'
  if (bytes < 1024) return `${bytes} B`
  return bytes < 2 ** 20 ? `${(bytes / 1024).toFixed(1)} KB` : `${(bytes / 2 ** 20).toFixed(2)} MB`
}

export const isBad = ({ failed, status }: NetworkEntry): boolean => failed || status >= 400

export function statusOf({ status, failed, durationMs }: NetworkEntry): string {
  if (status) return String(status)
  if (failed) return 'ERR'
  return durationMs === null ? '...' : '-'
}

export function filterEntries(entries: readonly NetworkEntry[], filters: LogFilters): NetworkEntry[] {
  const { urlContains = '', type, minStatus = 0, failedOnly } = filters
  const part = urlContains.toLowerCase()
  return entries.filter(
    entry =>
      entry.url.toLowerCase().includes(part) &&
      (!type || entry.type === type) &&
      (entry.status >= minStatus || (minStatus >= 400 && entry.failed)) &&
      (!failedOnly || isBad(entry)),
  )
}

const quoted = (word: string) => `'${word.replaceAll("'", "'\\''")}'`

/** For a shell. curl would take brackets and braces for ranges and lists. */
export const curlCommand = ({ url, method }: Pick<NetworkEntry, 'url' | 'method'>): string =>
  `curl ${quoted(url)}${method === 'GET' ? '' : ` -X ${quoted(method)}`}${/[[\]{}]/.test(url) ? ' --globoff' : ''}`
