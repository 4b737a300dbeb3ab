import { userTranslations } from '../../localization/index.ts'
import type { StartSession } from '../../messages/windows/session.ts'
import type { StartRecord } from '../../messages/windows/start.ts'
import { debug } from '../../platform/debug.ts'
import { platform } from '../../platform/index.ts'
import { handle } from '../../platform/router.ts'
import { settings } from '../settings/settings.ts'
import { createTabStateRelay } from '../tabState/tabStateRelay.ts'
import { readKnownHosts } from '../util/hostsFile.ts'
import {
  appName,
  appVersion,
  isDebuggingEnabled,
  isDevelopmentMode,
  isRelaunched,
  language,
} from '../util/program.ts'
import { focusMode } from './focusMode.ts'
import { session } from './session.ts'
import { type WindowEntry, windows } from './windows.ts'

const PLATFORMS: Partial<Record<NodeJS.Platform, StartRecord['platform']>> = {
  darwin: 'mac',
  win32: 'windows',
}

/** What every page of ours needs to show its texts and buttons. */
export const surroundings = (): Pick<StartRecord, 'language' | 'translations' | 'platform'> => ({
  language,
  translations: userTranslations,
  platform: PLATFORMS[process.platform] ?? 'linux',
})

export const tabStateRelay = createTabStateRelay(
  () =>
    windows.entries().map(({ id, win }) => ({
      id,
      send: (name, change) => win.send(name, change),
      ask: (name, data) => win.ask(name, data),
    })),
  () => session.latest?.tasks,
)

/** Windows whose page was there before: a page that loads again goes on where it was. */
const started = new Set<string>()
let hasReadSession = false

async function startSession(entry: WindowEntry, isReload: boolean): Promise<StartSession> {
  const others = windows.entries().filter(other => other !== entry)
  const isFirst = windows.entries()[0] === entry && !others.some(other => other.win.isLoaded)
  if (!isFirst) return { kind: 'shared', state: await tabStateRelay.getState(entry.id) }
  if (started.has(entry.id)) {
    // Windows whose pages crashed at the same moment can't ask each other, and must not take each other's task.
    const state = others.length > 0 ? tabStateRelay.savedState() : undefined
    return state ? { kind: 'shared', state } : { kind: 'recovered', session: session.latest }
  }
  if (isReload) return { kind: 'recovered', session: session.latest }
  if (hasReadSession) return { kind: 'saved', session: session.forNextStart }
  hasReadSession = true
  const { session: saved, isDamaged, backup } = await session.read()
  if (isDamaged) return { kind: 'damaged', backup }
  return { kind: isRelaunched ? 'recovered' : 'saved', session: saved }
}

interface StartOptions {
  initialTask?: string
  isLaunch: boolean
  /** The user goes on with all that was open. */
  isReload: boolean
}

type RecordPart = () => Partial<StartRecord> | Promise<Partial<StartRecord>>

const parts: RecordPart[] = []

/** For what a feature needs in a window before its first paint. The window waits for it, at every load of its page. */
export function addToStartRecord(part: RecordPart): void {
  parts.push(part)
}

/** What a window's page starts from, at this moment. */
export async function startRecordFor(
  entry: WindowEntry,
  { initialTask, isLaunch, isReload }: StartOptions,
): Promise<StartRecord> {
  const [start, knownHosts, ofFeatures] = await Promise.all([
    startSession(entry, isReload),
    readKnownHosts(),
    Promise.all(parts.map(part => part())),
    // The window's pages load at once, and must not go past the proxy.
    platform.helper.proxyInForce(),
  ])
  const shownTask = tabStateRelay.taskShownIn(entry.id) ?? initialTask
  started.add(entry.id)
  return {
    args: {
      'app-name': appName,
      'app-version': appVersion,
      'window-id': entry.id,
      ...(isDevelopmentMode && { 'development-mode': '' }),
      ...(isDebuggingEnabled && { 'debug-browser': '' }),
      ...(start.kind !== 'shared' && { 'initial-window': '' }),
      ...(isLaunch && { 'launch-window': '' }),
      ...(shownTask !== undefined && { 'initial-task': shownTask }),
    },
    settings: settings.list,
    ...surroundings(),
    isFocusMode: focusMode.isEnabled,
    isMaximized: entry.win.state === 'maximized',
    hasDebugLog: debug.enabled,
    knownHosts,
    session: start,
    typedText: entry.state.typedText,
    ...Object.assign({}, ...ofFeatures),
  }
}

export function initialize(): void {
  handle('tab-state-change', (events, win) => {
    const entry = windows.entryOf(win)
    // What a closing window takes down is not a change for the others.
    if (!entry || entry.closed) return
    tabStateRelay.change(entry.id, events)
    session.changed(windows.byLastUse)
  })
  handle('typedText', (text, win) => {
    windows.getState(win).typedText = text
  })
  handle('backUpSession', session.backUp)
}
