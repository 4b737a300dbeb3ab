import type { StartRecord } from '../../messages/windows/start.ts'

/** What a window of a first start begins with, and what a test wants otherwise. */
export const startRecord = (wanted: Partial<StartRecord> = {}): StartRecord => ({
  args: {},
  settings: {},
  language: 'en-US',
  platform: 'linux',
  isFocusMode: false,
  knownHosts: [],
  session: { kind: 'saved' },
  ...wanted,
})
