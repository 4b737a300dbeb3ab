import list from './public_suffix_list.json' with { type: 'json' }

let suffixes: Set<string> | undefined

/** Whether domains are registered under an ending, such as ".co.uk". */
export function isPublicSuffix(ending: string): boolean {
  suffixes ??= new Set(list.split(' '))
  return suffixes.has(ending)
}

/** Whether a host can have its name from the Internet. */
export function hasPublicSuffix(host: string): boolean {
  let dot = host.indexOf('.', 1)
  while (dot !== -1) {
    if (isPublicSuffix(host.slice(dot))) return true
    dot = host.indexOf('.', dot + 1)
  }
  return false
}
