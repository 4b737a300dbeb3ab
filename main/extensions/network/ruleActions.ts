import { recordsOf, textsOf } from '../../../platform/extensions/manifest.ts'
import type { HeaderList } from '../../../platform/requests.ts'
import { asRecord } from '../../util/json.ts'
import { textOr } from '../manifest.ts'

/** The engine has checked its form. */
export type Rule = Record<string, unknown>

const URL_PARTS = {
  scheme: 'protocol',
  host: 'hostname',
  port: 'port',
  path: 'pathname',
  query: 'search',
  fragment: 'hash',
  username: 'username',
  password: 'password',
} as const

function transformed(url: string, transform: Record<string, unknown>): string {
  const address = new URL(url)
  for (const [name, part] of Object.entries(URL_PARTS)) address[part] = textOr(transform[name], address[part])
  if (!transform.queryTransform) return address.href
  const { removeParams, addOrReplaceParams } = asRecord(transform.queryTransform)
  const keyOf = (pair: string) => pair.split('=')[0]
  // As text, so that the parameters that stay are spelled as they were.
  const removed = textsOf(removeParams).map(encodeURIComponent)
  const pairs = address.search
    .slice(1)
    .split('&')
    .filter(pair => pair && !removed.includes(keyOf(pair)!))
  for (const { key, value, replaceOnly } of recordsOf(addOrReplaceParams)) {
    const pair = `${encodeURIComponent(String(key))}=${encodeURIComponent(String(value))}`
    const at = pairs.findIndex(each => keyOf(each) === keyOf(pair))
    if (at >= 0) pairs[at] = pair
    else if (!replaceOnly) pairs.push(pair)
  }
  address.search = pairs.join('&')
  return address.href
}

/** Where a rule sends a request; `base` is the extension's address. */
export function redirectOf({ action, condition }: Rule, url: string, base: string): string | undefined {
  const { type, redirect } = asRecord(action)
  if (type === 'upgradeScheme') return url.replace(/^http:/, 'https:')
  const { url: target, extensionPath, transform, regexSubstitution } = asRecord(redirect)
  if (typeof extensionPath === 'string') return base + extensionPath.slice(1)
  if (transform) return transformed(url, asRecord(transform))
  if (typeof regexSubstitution !== 'string') return textOr(target, undefined)
  const { regexFilter, isUrlFilterCaseSensitive } = asRecord(condition)
  return url.replace(new RegExp(String(regexFilter), isUrlFilterCaseSensitive ? '' : 'i'), (...groups) =>
    regexSubstitution.replace(/\\(\d)/g, (_, number) => textOr(groups[number], '')),
  )
}

/** The changes come by falling priority: a header that one has set or removed is closed to all but appending. */
export function changeHeaders(
  headers: HeaderList,
  changes: Record<string, unknown>[],
  isRequest: boolean,
): HeaderList {
  const firstChange = new Map<string, unknown>()
  let result = headers
  for (const { header, operation, value = '' } of changes) {
    const name = String(header).toLowerCase()
    const earlier = firstChange.get(name)
    if (earlier && (earlier === 'remove' || operation !== 'append')) continue
    firstChange.set(name, earlier ?? operation)
    const [same, others] = [true, false].map(isSame =>
      result.filter(each => (each.name.toLowerCase() === name) === isSame),
    )
    const values =
      operation === 'remove'
        ? []
        : [...(operation === 'append' ? same!.map(each => each.value) : []), String(value)]
    const lines = isRequest && values.length > 1 ? [values.join(name === 'cookie' ? '; ' : ', ')] : values
    result = [...others!, ...lines.map(each => ({ name, value: each }))]
  }
  return result
}
