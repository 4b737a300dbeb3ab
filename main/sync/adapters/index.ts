import type { Collection } from '../../../messages/sync.ts'
import type { Adapter } from '../records.ts'
import { createExtensionsAdapter, type ExtensionStore } from './extensions.ts'
import { createPagebotAdapter, type ReadBotSetup } from './pagebot.ts'
import { createPlacesAdapters, type PlacesService } from './places.ts'
import { createProfileAdapter, type ProfileStore } from './profile.ts'
import { createSettingsAdapters, type SettingsStore } from './settings.ts'
import { createTabsAdapter, type OpenTabs } from './tabs.ts'

/** Where this computer keeps what is synced. */
interface LocalData {
  places: PlacesService
  settings: SettingsStore
  profile: ProfileStore
  extensions: ExtensionStore
  readBotSetup: ReadBotSetup
  openTabs: OpenTabs
}

export const createAdapters = (data: LocalData): Record<Collection, Adapter> => ({
  ...createPlacesAdapters(data.places),
  ...createSettingsAdapters(data.settings),
  profile: createProfileAdapter(data.profile),
  extensions: createExtensionsAdapter(data.extensions),
  pagebot: createPagebotAdapter(data.readBotSetup),
  tabs: createTabsAdapter(data.openTabs),
})
