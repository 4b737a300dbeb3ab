import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Json } from '../../messages/define.ts'
import type { SavedTab, SavedTask } from '../../messages/tabState.ts'
import { NO_WARNING } from './browser.ts'

export interface TaskToRestore {
  name?: string
  tabs: readonly (Partial<SavedTab> & { url: string })[]
}

const savedTab = (tab: Partial<SavedTab> & { url: string }, id: string): SavedTab => ({
  id,
  title: '',
  lastActivity: Date.now(),
  private: false,
  readerable: false,
  scrollPosition: 0,
  selected: false,
  muted: false,
  isFileView: false,
  ...tab,
})

/** Makes a profile that has these tasks from its last run, the first of them used last. Tabs are called "0-0", "0-1". */
export function profileWithTasks(
  tasks: readonly TaskToRestore[],
  settings: Record<string, Json> = {},
): string {
  const folder = mkdtempSync(join(tmpdir(), 'corvella-browser-'))
  const now = Date.now()
  const saved = tasks.map(
    ({ name = null, tabs }, task): SavedTask => ({
      id: String(task),
      name,
      tabHistory: { depth: 10, stack: [] },
      tabs: tabs.map((tab, index) =>
        savedTab({ lastActivity: now - 1000 * (task + 1), ...tab }, `${task}-${index}`),
      ),
    }),
  )
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, 'settings.json'), JSON.stringify({ ...NO_WARNING, ...settings }))
  writeFileSync(join(folder, 'sessionRestore.json'), JSON.stringify({ version: 2, state: { tasks: saved } }))
  return folder
}
