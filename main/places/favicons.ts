import { isWebAddress } from '../../ext/addresses.ts'
import { handle } from '../../platform/router.ts'
import { loadResource } from '../util/resources.ts'

/** Some sites offer a large picture as their icon; what is larger than this is no icon. */
const LIMITS = { size: 1024 * 1024, time: 10_000 }
const UNNAMED = 'application/octet-stream'

async function getPicture(url: unknown): Promise<string | undefined> {
  if (!isWebAddress(url)) return undefined
  const picture = await loadResource(url, LIMITS)
  if (!picture || picture.body.length === 0) return undefined
  // Many servers call their icon a text. Without a name the engine looks at the bytes themselves.
  const type = picture.type.startsWith('image/') ? picture.type : UNNAMED
  return `data:${type};base64,${picture.body.toString('base64')}`
}

/** The interface may not load anything from the web: it gets the sites' icons from here. */
export function initialize(): void {
  handle('getPicture', getPicture)
}
