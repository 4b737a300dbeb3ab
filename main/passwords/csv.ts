import Papa from 'papaparse'
import type { Credential } from '../../messages/passwords.ts'
import { placeOfLogins } from './hosts.ts'

const columnName = (header: string) => header.toLowerCase().replace(/["']/g, '').trim()

/** The logins for web sites in a browser's export. Fails for a file that can't be read without a doubt. */
export function readCredentials(text: string): Credential[] {
  // Spreadsheet programs save in other encodings, and the letters that are lost would make wrong passwords.
  if (text.includes('\ufffd')) {
    throw new Error(
      'This file is not saved as UTF-8. Export it again from the other browser. Nothing was imported.',
    )
  }
  const { data, errors } = Papa.parse<Record<string, string | undefined>>(text, {
    header: true,
    skipEmptyLines: true,
    delimitersToGuess: [',', '\t', ';', '|'],
    transformHeader: columnName,
  })
  if (errors.some(({ type }) => type === 'Quotes')) {
    throw new Error('This file has a quotation mark that is never closed. Nothing was imported.')
  }
  return data.flatMap(({ url, username = '', password }) => {
    const domain = placeOfLogins(url)
    // A row without a password would wipe the saved one.
    return domain && password ? [{ domain, username, password }] : []
  })
}

export const writeCredentials = (credentials: readonly Credential[]): string =>
  Papa.unparse({
    fields: ['url', 'username', 'password'],
    data: credentials.map(({ domain, username, password }) => [`https://${domain}`, username, password]),
  })
