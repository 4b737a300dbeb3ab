import type { Collection } from '../../../messages/sync.ts'
import {
  type BookmarkValue,
  type HistoryValue,
  joinBookmarks,
  normBookmark,
  normHistory,
} from '../../places/syncedValues.ts'
import { type Adapter, HISTORY_AGE, HOUR } from '../records.ts'
import { hashValue, webUrl } from '../values.ts'
import { normPagebot } from './pagebot.ts'
import { normExtension, normProfile, normShortcuts } from './profile.ts'
import { isSyncedSetting, normSetting } from './settings.ts'
import { normTabs } from './tabs.ts'

/** What holds for a collection wherever its data lives. */
type CollectionRules = Pick<Adapter, 'validKey' | 'norm' | 'hashOf' | 'extraOf' | 'joined' | 'dropSilently'>

const always = () => true
const never = () => false

export const RULES: Readonly<Record<Collection, CollectionRules>> = {
  history: {
    validKey: key => webUrl(key),
    norm: normHistory,
    hashOf: hashValue,
    extraOf: value => (value as HistoryValue | undefined)?.lastVisit ?? 0,
    dropSilently: (_key, { extra }, now) => extra < now - HISTORY_AGE + HOUR,
  },
  bookmarks: {
    validKey: key => webUrl(key, ['http:', 'https:', 'file:']),
    norm: normBookmark,
    hashOf: hashValue,
    joined: (theirs, ours) => joinBookmarks(theirs as BookmarkValue, ours as BookmarkValue),
    dropSilently: never,
  },
  tabs: {
    validKey: key => /^[0-9a-f]{32}$/.test(key),
    norm: normTabs,
    // The time alone is no news.
    hashOf: value => hashValue({ ...(value as object), updated: 0 }),
    dropSilently: never,
  },
  settings: { validKey: isSyncedSetting, norm: normSetting, hashOf: hashValue, dropSilently: always },
  profile: { validKey: key => key === 'look', norm: normProfile, hashOf: hashValue, dropSilently: always },
  shortcuts: {
    validKey: key => key === 'list',
    norm: normShortcuts,
    hashOf: hashValue,
    dropSilently: always,
  },
  extensions: {
    validKey: key => /^[a-p]{32}$/.test(key),
    norm: normExtension,
    // Computers may know an extension under different names, and would send them back and forth.
    hashOf: () => 'present',
    dropSilently: never,
  },
  pagebot: { validKey: key => key === 'setup', norm: normPagebot, hashOf: hashValue, dropSilently: always },
}
