import errorCodes from '../../ext/netErrors/errorCodes.json'
import { l, type StringId } from '../../localization/index.ts'
import type { MarkupId } from '../../localization/language.ts'

type PlainId = Exclude<StringId, MarkupId>

interface Description {
  name?: PlainId
  message?: PlainId
  /** Offers the copies that a web archive has of the page. */
  hasArchiveSearch?: true
  retryOnReconnect?: true
}

const websiteNotFound: Description = {
  name: 'serverNotFoundTitle',
  message: 'serverNotFoundSubtitle',
  hasArchiveSearch: true,
  retryOnReconnect: true,
}
const sslError: Description = { name: 'sslErrorTitle', message: 'sslErrorMessage' }
const dnsError: Description = { name: 'dnsErrorTitle', message: 'dnsErrorMessage' }
const offlineError: Description = {
  name: 'offlineErrorTitle',
  message: 'offlineErrorMessage',
  retryOnReconnect: true,
}

const sslErrors = [
  -107, -110, -112, -113, -116, -117, -200, -202, -203, -204, -205, -206, -207, -208, -210, -211, -212, -213,
  -501,
]
const dnsErrors = [-800, -801, -802, -803, -804, -805, -806]

const all = (codes: number[], description: Description): [string, Description][] =>
  codes.map(code => [String(code), description])

/** By the engine's error code, or "crash". */
const descriptions = new Map<string, Description>([
  ['crash', { name: 'crashErrorTitle', message: 'crashErrorSubtitle' }],
  ...all([-21, -106], offlineError),
  ['-104', { message: 'genericConnectionFail' }],
  ...all([-105, -109], websiteNotFound),
  ...all(sslErrors, sslError),
  ['-201', { name: 'sslErrorTitle', message: 'sslTimeErrorMessage' }],
  ['-300', { name: 'addressInvalidTitle' }],
  ...all(dnsErrors, dnsError),
])

export interface ErrorTexts {
  title: string
  subtitle: string
  hasArchiveSearch: boolean
  retryOnReconnect: boolean
}

const untranslated = new Map([
  ['-6', { title: 'File not found', subtitle: 'It may have been moved, renamed or deleted.' }],
  [
    '-400',
    { title: 'This page answers a form', subtitle: 'To see it again, the form has to be sent again.' },
  ],
])

export function describeError(code: string): ErrorTexts {
  const texts = untranslated.get(code)
  if (texts) return { ...texts, hasArchiveSearch: false, retryOnReconnect: false }
  const description = descriptions.get(code)
  if (!description) {
    const names: Record<string, string> = errorCodes
    const name = Object.hasOwn(names, code) ? names[code] : ''
    return {
      title: l('genericError'),
      subtitle: code && `${name} (${code})`,
      hasArchiveSearch: false,
      retryOnReconnect: false,
    }
  }
  const { name, message, hasArchiveSearch = false, retryOnReconnect = false } = description
  return {
    title: name ? l(name) : '',
    subtitle: message ? l(message) : '',
    hasArchiveSearch,
    retryOnReconnect,
  }
}
