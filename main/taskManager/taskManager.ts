import { isRecord } from '../../messages/define.ts'
import type { ProcessItem, ProcessRow } from '../../messages/taskManager.ts'
import { platform } from '../../platform/index.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import { endProcessOf, type Occupant, pictureProcesses } from '../../platform/processes/processes.ts'
import { corvBridgeTools } from '../agent/tools/registry.ts'
import { neighbours } from '../neighbours.ts'
import { getTabIDFromWebContents } from '../tabs/viewManager.ts'
import { answerAll } from '../util/answers.ts'
import { taskManagerTool } from './bridgeTool.ts'
import { createSampler } from './sampler.ts'

const MAX_IDS = 2000
const SERVICE: ProcessItem = { kind: 'service', label: 'Browser service' }

function originOf(url: string): string {
  if (!URL.canParse(url)) return ''
  const { origin, protocol } = new URL(url)
  return (origin === 'null' ? protocol : origin).slice(0, 300)
}

function itemOfPage(page: PageView): ProcessItem {
  const shown = { title: page.title.slice(0, 300), url: page.url.slice(0, 500) }
  const tabId = getTabIDFromWebContents(page)
  if (tabId !== undefined) return { kind: 'tab', tabId, ...shown, private: page.isPrivate }
  return page.window ? { kind: 'other', label: 'Window', ...shown } : SERVICE
}

function itemOfExtension(url: string, isWorker: boolean): ProcessItem {
  const extension = neighbours.extensions?.ownerOfAddress(url)
  if (!extension) return SERVICE
  const page = isWorker ? 'service worker' : extension.isBackground ? 'background page' : 'page'
  return { kind: 'extension', extensionId: extension.id, name: extension.name.slice(0, 120), page }
}

function itemOf(occupant: Occupant): ProcessItem | undefined {
  switch (occupant.kind) {
    case 'page':
      return itemOfPage(occupant.page)
    case 'frame': {
      const tabId = getTabIDFromWebContents(occupant.page)
      return tabId === undefined ? undefined : { kind: 'subframe', tabId, origin: originOf(occupant.url) }
    }
    case 'worker':
      return { kind: 'worker', origin: originOf(occupant.url) }
    case 'extension':
      return itemOfExtension(occupant.url, occupant.isWorker)
    case 'window':
      return { kind: 'ui', label: 'Browser window' }
    case 'devTools':
      return { kind: 'devtools', label: 'DevTools' }
    case 'layer':
      return SERVICE
  }
}

/** It is loaded again at once. */
function endExtension({ pid, items }: ProcessRow): void {
  for (const item of items)
    if (item.kind === 'extension') neighbours.extensions?.expectCrash(item.extensionId)
  process.kill(pid)
}

const sampler = createSampler({
  picture: () => pictureProcesses(platform),
  itemOf,
  endPage: endProcessOf,
  endExtension,
})

async function snapshotFor(options: unknown = {}) {
  if (!isRecord(options)) return { ok: false as const, error: 'bad options' }
  const { sleeping = [] } = options
  if (!Array.isArray(sleeping)) return { ok: false as const, error: 'bad list' }
  const snapshot = await sampler.snapshot()
  return { ok: true as const, ...snapshot, lastSeen: sampler.lastSeenOf(sleeping.slice(0, MAX_IDS)) }
}

/** Tells windows and connected apps what runs in which process. It starts after the bridge. */
export function initialize(): void {
  answerAll('taskManager', { 'taskman:snapshot': snapshotFor, 'taskman:end': sampler.endProcess })
  corvBridgeTools.register(taskManagerTool(sampler))
}
