import { matches } from '../../../platform/extensions/shared/matchPatterns.ts'
import { namesReservedHost } from '../../../platform/internalPages.ts'
import { CrxError, type Extension } from '../extension.ts'

const PROTECTED = /^(?:file|zuli|devtools|chrome|view-source|javascript):/i
const SECRET = /^(?:view-source:)?(?:file|zuli):/i

/** Addresses that no extension learns, whatever its permissions. */
export const isSecret = (url: string): boolean =>
  SECRET.test(url) || (url.includes('.invalid') && namesReservedHost(url))

/** Those of the web that extensions may learn: inside the engine, ours have https addresses too. */
export const isVisibleWebAddress = (url: string): boolean => /^https?:/.test(url) && !isSecret(url)

export const hasPermission = (ext: Extension, name: string): boolean => ext.perms.includes(name)

export const hasHostPermission = (ext: Extension, url: string): boolean =>
  !isSecret(url) && matches(ext.origins, url)

export function require_(ext: Extension, name: string): void {
  if (!hasPermission(ext, name)) throw new CrxError(`The "${name}" permission is required.`)
}

export function grantActiveTab(ext: Extension, tabId: number): void {
  if (hasPermission(ext, 'activeTab')) ext.activeTabs.add(tabId)
}

const isGranted = (ext: Extension, tabId: number) =>
  ext.activeTabs.has(tabId) && hasPermission(ext, 'activeTab')

/** Whether it may see a tab's address, title and icon. */
export function canSeeUrl(ext: Extension, tabId: number, url: string): boolean {
  if (isSecret(url)) return false
  if (hasPermission(ext, 'tabs')) return true
  if (PROTECTED.test(url)) return false
  return url.startsWith(ext.url) || isGranted(ext, tabId) || hasHostPermission(ext, url)
}

/** Whether it may run scripts in a page, style it or photograph it. */
export function canAccessPage(ext: Extension, tabId: number, url: string): boolean {
  if (PROTECTED.test(url) || isSecret(url)) return false
  if (url.startsWith('chrome-extension://')) return url.startsWith(ext.url)
  return isGranted(ext, tabId) || hasHostPermission(ext, url)
}

/** An address without a scheme is one of the extension's own. */
export function openableUrl(ext: Extension, address: string): string {
  const base = /^[a-z][a-z\d+.-]*:/i.test(address) ? undefined : ext.url
  if (!URL.canParse(address, base)) throw new CrxError(`Invalid url: "${address}".`)
  const { href, protocol } = new URL(address, base)
  if (/^https?:/.test(href) || href === 'about:blank' || href.startsWith(ext.url)) return href
  throw new CrxError(`Extensions cannot open "${protocol}" addresses in Corvella.`)
}
