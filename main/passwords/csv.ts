import Papa from 'papaparse'
import type { Credential } from '../../messages/passwords.ts'
import { domainOfAddress } from './hosts.ts'

const columnName = (header: string) => header.toLowerCase().replace(/["']/g, '').trim()

/** The logins for web sites in a browser's export. Fails for a file in which it is unclear where a row ends. */
export function readCredentials(text: string): Credential[] {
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
    const domain = domainOfAddress(url)
    // A row without a password would wipe the saved one.
    return domain && password ? [{ domain, username, password }] : []
  })
}

export const writeCredentials = (credentials: readonly Credential[]): string =>
  Papa.unparse({
    fields: ['url', 'username', 'password'],
    data: credentials.map(({ domain, username, password }) => [`https://${domain}`, username, password]),
  })
