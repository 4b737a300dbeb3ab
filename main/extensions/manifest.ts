import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { withoutTurns } from '../../ext/cleanText.ts'
import { isRecord } from '../../messages/define.ts'
import { isHostPattern, type Manifest, recordsOf, textsOf } from '../../platform/extensions/manifest.ts'
import type { LocaleMessage } from '../../platform/extensions/shared/wire.ts'
import { fileInside } from '../../platform/files.ts'
import { messageOf } from '../util/errors.ts'
import { asRecord } from '../util/json.ts'
import { parseJson } from './state.ts'

/** Gives the text of a file by its path from the extension's root. */
export type FileReader = (path: string) => string | null

export interface PermissionLists {
  permissions: string[]
  hostPermissions: string[]
}

const NETWORK_PERMISSIONS = [
  'declarativeNetRequest',
  'declarativeNetRequestWithHostAccess',
  'webRequest',
  'webRequestBlocking',
]
const ALL_SITES = ['<all_urls>', '*://*/*', 'http://*/*', 'https://*/*']
const NAMED_HOSTS = 5

const PERMISSION_LINES = new Map([
  ['tabs', 'Read your browsing history'],
  ['history', 'Read and change your browsing history'],
  ['bookmarks', 'Read and change your bookmarks'],
  ['cookies', 'Read and change cookies'],
  ['downloads', 'Manage your downloads'],
  ['clipboardRead', 'Read data you copy and paste'],
  ['clipboardWrite', 'Change data you copy and paste'],
  ['nativeMessaging', 'Talk to programs installed on this computer'],
  ['notifications', 'Show notifications'],
  ['geolocation', 'Detect your location'],
  ['management', 'Manage your other extensions'],
  ['proxy', 'Change proxy settings'],
  ['privacy', 'Change privacy settings'],
  ['debugger', 'Access the page debugger'],
  ['webRequest', 'Watch your network requests'],
  ['declarativeNetRequest', 'Block content on any page'],
  ['declarativeNetRequestWithHostAccess', 'Block content on pages it can access'],
  ['scripting', 'Run scripts on pages it can access'],
  ['identity', 'Know your email address'],
  ['topSites', 'Read your most visited sites'],
  ['contentSettings', 'Change site settings'],
])

export const textOr = <Other>(value: unknown, other: Other): string | Other =>
  typeof value === 'string' ? value : other

export function parseManifest(text: string): Manifest {
  let manifest: unknown
  try {
    manifest = parseJson(text)
  } catch (error) {
    throw new Error(`manifest.json is not valid JSON: ${messageOf(error)}`)
  }
  if (!isRecord(manifest)) throw new Error('manifest.json does not hold an object.')
  return manifest
}

export const readManifestFile = (folder: string): Manifest =>
  parseManifest(readFileSync(join(folder, 'manifest.json'), 'utf8'))

export const dirReader =
  (folder: string): FileReader =>
  path => {
    try {
      const file = fileInside(folder, path)
      return file ? readFileSync(file, 'utf8') : null
    } catch {
      return null
    }
  }

/** By their names in lower case. The first locale that has a name wins. */
export function readMessages(
  manifest: Manifest,
  read: FileReader,
  locale: string,
): Map<string, LocaleMessage> {
  const messages = new Map<string, LocaleMessage>()
  const candidates = [locale.replace('-', '_'), locale.split('-')[0]!, String(manifest.default_locale ?? '')]
  for (const candidate of new Set(candidates.filter(name => /^[A-Za-z_]{2,10}$/.test(name)))) {
    let entries: unknown
    try {
      entries = parseJson(read(`_locales/${candidate}/messages.json`) ?? '{}')
    } catch {
      continue
    }
    for (const [name, entry] of Object.entries(asRecord(entries))) {
      const { message, placeholders } = asRecord(entry) as Partial<LocaleMessage>
      const key = name.toLowerCase()
      if (typeof message === 'string' && !messages.has(key)) messages.set(key, { message, placeholders })
    }
  }
  return messages
}

/** Gives what translates a value of the manifest. Its names stand among our own words. */
export function localizer(manifest: Manifest, read: FileReader, locale: string) {
  let messages: Map<string, LocaleMessage> | undefined
  return <Value>(value: Value): Value | string => {
    if (typeof value !== 'string') return value
    const name = /^__MSG_(\w+)__$/.exec(value)?.[1]
    if (!name) return withoutTurns(value)
    messages ??= readMessages(manifest, read, locale)
    return withoutTurns(messages.get(name.toLowerCase())?.message ?? value)
  }
}

export function actionOf(manifest: Manifest): Record<string, unknown> | null {
  const action = manifest.action ?? manifest.browser_action ?? manifest.page_action
  return isRecord(action) ? action : null
}

export const optionsPageOf = (manifest: Manifest): string | null =>
  textOr(asRecord(manifest.options_ui).page, textOr(manifest.options_page, null))

export function backgroundTypeOf(manifest: Manifest): 'service_worker' | 'page' | null {
  const { service_worker, page, scripts } = asRecord(manifest.background)
  if (service_worker) return 'service_worker'
  return page || scripts ? 'page' : null
}

/** The files that sites may load, as patterns; if wanted only those that are open to some of them. */
export function openFilesOf(manifest: Manifest, isWanted = (_matches: string[]) => true): string[] {
  const entries = manifest.web_accessible_resources
  if (manifest.manifest_version === 2) return textsOf(entries)
  return recordsOf(entries).flatMap(({ matches, resources }) =>
    isWanted(textsOf(matches)) ? textsOf(resources) : [],
  )
}

export const needsNetworking = (manifest: Manifest): boolean =>
  textsOf(manifest.permissions).some(name => NETWORK_PERMISSIONS.includes(name))

export function permissionsOf(manifest: Manifest): PermissionLists {
  const listed = textsOf(manifest.permissions)
  const hosts = [
    ...listed.filter(isHostPattern),
    ...textsOf(manifest.host_permissions),
    ...recordsOf(manifest.content_scripts).flatMap(script => textsOf(script.matches)),
  ]
  return {
    permissions: [...new Set(listed.filter(name => !isHostPattern(name)))],
    hostPermissions: [...new Set(hosts)],
  }
}

function describeHosts(patterns: string[]): string[] {
  if (patterns.some(pattern => ALL_SITES.includes(pattern)))
    return ['Read and change all your data on all websites']
  if (patterns.length === 0) return []
  const hosts = [
    ...new Set(patterns.map(pattern => pattern.replace(/^[^:]+:\/\//, '').split('/')[0])),
  ].filter(Boolean)
  const more = hosts.length > NAMED_HOSTS ? ` and ${hosts.length - NAMED_HOSTS} more sites` : ''
  return [`Read and change your data on ${hosts.slice(0, NAMED_HOSTS).join(', ')}${more}`]
}

/** As an install question brings it. The window words its own lines by `ext/extensions/permissionWords.ts`. */
export const permissionText = ({ permissions, hostPermissions }: PermissionLists): string[] => [
  ...new Set([
    ...describeHosts(hostPermissions),
    ...permissions.flatMap(name => PERMISSION_LINES.get(name) ?? []),
  ]),
]

/** The smallest that is large enough, else the largest. */
export function bestIcon(icons: unknown, wanted: number): string | null {
  if (!isRecord(icons)) return textOr(icons, null)
  const sizes = Object.keys(icons)
    .filter(size => Number(size) > 0)
    .sort((a, b) => Number(a) - Number(b))
  return textOr(icons[sizes.find(size => Number(size) >= wanted) ?? sizes.at(-1) ?? ''], null)
}
