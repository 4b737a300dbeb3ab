import { access } from 'node:fs/promises'
import { relative } from 'node:path'
import type { FSWatcher } from 'chokidar'
import { swallow } from '../../platform/debug.ts'
import { reloadById } from './loading.ts'
import { addError } from './runState.ts'
import type { ExtensionRecord } from './state.ts'

/** One save is a burst of changes. */
const QUIET_FOR = 400
const IGNORED =
  /(?:^|[/\\])(?:\.git|node_modules|\.idea|\.vscode)(?:[/\\]|$)|(?:~|\.swp|\.swx|\.tmp|\.crdownload)$/i

interface Watch {
  watcher?: FSWatcher
  timer?: NodeJS.Timeout
}

/** By record, as an id can change with a reload. */
const watches = new Map<ExtensionRecord, Watch>()

function stop(entry: ExtensionRecord): void {
  const { watcher, timer } = watches.get(entry) ?? {}
  watches.delete(entry)
  clearTimeout(timer)
  watcher?.close().catch(swallow)
}

function fail(entry: ExtensionRecord, what: string, error: unknown): void {
  stop(entry)
  addError(entry.id, `Auto-reload ${what} the folder: ${(error as Error).message}`, 'auto-reload')
}

/** Starts or stops reloading an unpacked extension whenever its folder changes. */
export async function updateWatcher(entry: ExtensionRecord): Promise<void> {
  if (entry.source !== 'unpacked' || !entry.enabled || !entry.devAutoReload) return stop(entry)
  if (watches.has(entry)) return
  const own: Watch = {}
  watches.set(entry, own)
  try {
    const [{ watch }] = await Promise.all([import('chokidar'), access(entry.path)])
    if (watches.get(entry) !== own) return
    const watcher = watch(entry.path, {
      ignoreInitial: true,
      ignored: path => IGNORED.test(relative(entry.path, path)),
    })
    own.watcher = watcher
    watcher.on('error', error => fail(entry, 'stopped watching', error))
    watcher.on('all', () => {
      clearTimeout(own.timer)
      own.timer = setTimeout(() => reloadById(entry.id, 'auto'), QUIET_FOR)
    })
  } catch (error) {
    fail(entry, 'could not watch', error)
  }
}
