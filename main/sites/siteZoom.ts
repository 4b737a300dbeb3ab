import { join } from 'node:path'
import { handle } from '../../platform/router.ts'
import { neighbours } from '../neighbours.ts'
import { getView, onTabPage } from '../tabs/viewManager.ts'
import { refuse } from '../util/answers.ts'
import { userDataPath } from '../util/program.ts'
import { sendToAllWindows } from '../windows/windows.ts'
import { keepHostZoom } from './hostZoom.ts'

const TAB_ID_RE = /^[\w-]{1,64}$/

export function initialize(): void {
  const zoom = keepHostZoom(join(userDataPath, 'siteZoom.json'), host =>
    sendToAllWindows('corvZoomChanged', host),
  )
  neighbours.corvSiteZoom = zoom

  onTabPage((_tabId, page) => zoom.follow(page))
  handle('zoom:get', tabId => {
    if (typeof tabId !== 'string' || !TAB_ID_RE.test(tabId)) return refuse('bad tab')
    const page = getView(tabId)
    return { ok: true as const, ...(page ? zoom.describe(page) : { host: null, factor: 1 }) }
  })
}
