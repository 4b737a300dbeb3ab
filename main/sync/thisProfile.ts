import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { state as extensions, saveState as saveExtensions } from '../extensions/records.ts'
import { neighbours } from '../neighbours.ts'
import { corvPageBot } from '../pageBot/corvPageBot.ts'
import { places } from '../places/history.ts'
import { corvProfiles } from '../profiles/profiles.ts'
import { settings } from '../settings/settings.ts'
import { corvProfile, userDataPath } from '../util/program.ts'
import { secrets } from '../util/secrets.ts'
import { removeUnfinishedFiles } from '../util/store.ts'
import { sendToAllWindows, windows } from '../windows/windows.ts'
import { createAdapters } from './adapters/index.ts'
import { isSyncedSetting } from './collections/settings.ts'
import { createSyncEngine, type SyncEngine } from './engine.ts'
import type { Clock } from './records.ts'
import { defaultServerUrl } from './serverUrl.ts'
import { openSignOnWindow } from './signOnWindow.ts'

const clock: Clock = {
  now: Date.now,
  after(delay, callback) {
    const timer = setTimeout(callback, delay)
    return () => clearTimeout(timer)
  },
}

function extensionListId(): string {
  if (!extensions.listId) {
    extensions.listId = randomUUID()
    saveExtensions()
  }
  return extensions.listId
}

const adapters = () =>
  createAdapters({
    places: { request: places.request, tellChange: () => sendToAllWindows('placesChanged') },
    settings,
    profile: corvProfiles,
    extensions: {
      list: async () => extensions.extensions.map(each => ({ ...each, name: each.name ?? each.id })),
      listId: extensionListId,
    },
    readBotSetup: corvPageBot.syncSnapshot,
    openTabs: {
      async ask() {
        const window = windows.getCurrent()
        if (!window) throw new Error('no browser window is open')
        return window.ask('sync:tabs', undefined)
      },
      phoneLink: () => neighbours.corvClaudeCode?.phoneLink() ?? null,
    },
  })

/** The engine of the running profile. */
export function startEngine(): SyncEngine {
  const { isGuest, isDefault } = corvProfile
  const folder = join(userDataPath, 'sync')
  if (existsSync(folder)) removeUnfinishedFiles(folder)
  const engine = createSyncEngine({
    folder,
    secrets: secrets(),
    clock,
    fetch,
    defaultServerUrl: defaultServerUrl(),
    profile: {
      isGuest,
      isMain: isDefault,
      name: async () => (await corvProfiles.getLook())?.name ?? null,
      isPagebotAvailable: corvPageBot.available,
      localBot: async () => ({ tokens: corvPageBot.tokenKeys(), isRunning: await corvPageBot.isRunning() }),
      installedStoreIds: async () =>
        new Set(extensions.extensions.filter(({ source }) => source === 'webstore').map(({ id }) => id)),
    },
    adapters: adapters(),
    tell: sendToAllWindows,
    openSignOnWindow,
  })
  settings.listen((key: string) => {
    if (key === 'ntpShortcuts') engine.notify('shortcuts')
    else if (isSyncedSetting(key)) engine.notify('settings')
  })
  void engine.start()
  return engine
}
