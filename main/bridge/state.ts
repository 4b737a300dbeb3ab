import { join } from 'node:path'
import { isRecord } from '../../messages/define.ts'
import { swallow } from '../../platform/debug.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { settings } from '../settings/settings.ts'
import { makeToken } from '../util/bearer.ts'
import { asText } from '../util/json.ts'
import { corvProfile, userDataPath } from '../util/program.ts'
import { openStore, type Store } from '../util/store.ts'

const FIRST_PORT = 47821
export const LAST_PORT = 47840

interface BridgeRecord {
  port: number
  /** Opens /mcp. */
  token: string
  /** Opens /phone/. */
  phoneToken: string
}

let store: Store<BridgeRecord>

/** As it is kept in `claudeCodeBridge.json`. */
export let bridge: Readonly<BridgeRecord>

export const bridgeState = {
  isListening: false,
  /** Tool calls in progress. */
  busy: 0,
  /** What the newest client calls itself. */
  clientName: '',
}

/** The window of each of the panel's Claude Code runs, by the credential that lasts as long as the run. */
export const panelRuns = new Map<string, NativeWindow>()

const isPort = (value: unknown): value is number =>
  Number.isInteger(value) && (value as number) > 0 && (value as number) < 65536

function readRecord(fields: Record<string, unknown>): BridgeRecord {
  const port = isPort(fields.port) ? fields.port : FIRST_PORT
  return { ...fields, port, token: asText(fields.token), phoneToken: asText(fields.phoneToken) }
}

export function openBridgeRecord(): void {
  store = openStore({
    file: join(userDataPath, 'claudeCodeBridge.json'),
    read: stored => (isRecord(stored) ? readRecord(stored) : undefined),
    empty: () => readRecord({}),
    mode: 0o600,
    onError: swallow,
  })
  bridge = store.value
  const { token, phoneToken } = bridge
  if (!token || !phoneToken)
    changeBridge({ token: token || makeToken(), phoneToken: phoneToken || makeToken() })
}

/** Holds at once, and for this run also when the file can't be written: then it gives false. */
export function changeBridge(change: Partial<BridgeRecord>): Promise<boolean> {
  Object.assign(store.value, change)
  return store.commit().then(
    () => true,
    () => false,
  )
}

export const bridgeUrl = (host = '127.0.0.1'): string => `http://${host}:${bridge.port}/mcp`

export const lanAllowed = (): boolean => settings.get('agentBridgeLan') === true

export const phoneAllowed = (): boolean => settings.get('phoneClaude') === true && corvProfile.isDefault
