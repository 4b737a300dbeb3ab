import type { PasswordsFile } from '../../messages/browserImport.ts'

const has = (columns: readonly string[], ...names: string[]) => names.every(name => columns.includes(name))

function formatOf(columns: readonly string[]): string | null {
  if (has(columns, 'name', 'url', 'username', 'password')) return 'Chrome / Edge / Brave / Opera / Vivaldi'
  const isFirefox = ['httprealm', 'formactionorigin', 'guid'].some(name => columns.includes(name))
  if (isFirefox && has(columns, 'url', 'username', 'password')) return 'Firefox'
  const hasPasswords = has(columns, 'password') || has(columns, 'login_password')
  return hasPasswords ? 'Other (has a password column)' : null
}

const columnsOf = (header: string): string[] =>
  [...header.matchAll(/(?:^|,)((?:"(?:[^"]|"")*"|[^,"])*)/g)].map(([, cell = '']) =>
    cell.replace(/"("?)/g, '$1').trim().toLowerCase(),
  )

/** Counts the lines with something in them; a line break between quotes belongs to its cell. */
function countRecords(text: string): number {
  let records = 0
  let isQuoted = false
  let hasContent = false
  for (const [mark] of text.matchAll(/["\r\n]|[^",\s]+/g)) {
    if (mark === '"') isQuoted = !isQuoted
    if (mark !== '\r' && mark !== '\n') hasContent = true
    else if (!isQuoted) {
      if (hasContent) records++
      hasContent = false
    }
  }
  return hasContent ? records + 1 : records
}

/** Tells what a file of exported passwords holds without keeping any of it. */
export function inspectCsv(file: string): Pick<PasswordsFile, 'format' | 'rows'> {
  const text = file.replace(/^\ufeff/, '')
  const [header = ''] = text.split('\n', 1)
  return { format: formatOf(columnsOf(header)), rows: Math.max(0, countRecords(text) - 1) }
}
