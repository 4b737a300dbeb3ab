import { cleanText } from '../../../ext/cleanText.ts'
import { isRecord } from '../../../messages/define.ts'
import type { TabsSnapshot } from '../../../messages/sync.ts'
import type { PhoneLink } from '../../bridge/phone/link.ts'
import type { TabsRecord } from '../records.ts'
import { webUrl } from '../values.ts'

const MAX_TASKS = 50
const MAX_TABS = 500

/** Only the form: an address that does not exist reaches nobody. */
const IS_ADDRESS = /^\d{1,3}(\.\d{1,3}){3}$/

function normPhoneLink(value: unknown): PhoneLink | undefined {
  if (!isRecord(value) || value.v !== 1 || !Array.isArray(value.addresses)) return undefined
  const { port, token } = value
  if (!Number.isInteger(port) || Number(port) < 1 || Number(port) > 65_535) return undefined
  if (typeof token !== 'string' || !/^[0-9a-f]{32,128}$/.test(token)) return undefined
  const addresses = value.addresses
    .filter(each => typeof each === 'string' && IS_ADDRESS.test(each))
    .slice(0, 8)
  if (addresses.length === 0) return undefined
  return { v: 1, name: cleanText(value.name, 100) || 'PC', port: Number(port), addresses, token }
}

function normTasks(value: readonly unknown[]): TabsSnapshot['tasks'] {
  const tasks: TabsSnapshot['tasks'] = []
  let room = MAX_TABS
  for (const task of value) {
    if (tasks.length === MAX_TASKS || room === 0) break
    if (!isRecord(task) || !Array.isArray(task.tabs)) continue
    const tabs = task.tabs
      .filter(tab => isRecord(tab) && webUrl(tab.url))
      .slice(0, room)
      .map(({ url, title }) => ({ url, title: cleanText(title, 200) }))
    room -= tabs.length
    const name = typeof task.name === 'string' ? cleanText(task.name, 100) : ''
    tasks.push({ name: name || null, tabs })
  }
  return tasks
}

export function normTabs(value: unknown): TabsRecord | undefined {
  if (!isRecord(value) || !Array.isArray(value.tasks) || !Number.isFinite(value.updated)) return undefined
  const claudeCode = normPhoneLink(value.claudeCode)
  return {
    deviceName: cleanText(value.deviceName, 100) || 'Device',
    updated: Math.floor(Number(value.updated)),
    tasks: normTasks(value.tasks),
    ...(claudeCode && { claudeCode }),
  }
}
