import { randomBytes } from 'node:crypto'
import { isRecord } from '../../messages/define.ts'
import { swallow } from '../../platform/debug.ts'
import { oneAtATime } from '../util/overlap.ts'
import { openStore } from '../util/store.ts'

/** Records that the user has made. Each change is on the disk before it ends. */
export interface SavedList<Item> {
  all(): readonly Item[]
  find(id: unknown): Item | undefined
  /** Fails with a sentence, and leaves the list as it was, when the file can't be written. */
  change(edit: (items: readonly Item[]) => Item[]): Promise<void>
  /** Notes what has happened to a record, if it is still there. That holds whether or not the file takes it. */
  note(id: string, fields: Partial<Item>): Promise<void>
}

export const newId = (): string => randomBytes(6).toString('hex')

export const withFields = <Item extends { id: string }>(
  items: readonly Item[],
  id: unknown,
  fields: Partial<Item>,
): Item[] => items.map(item => (item.id === id ? { ...item, ...fields } : item))

/** A file with a record that is not sound is set aside whole: nothing of it is lost to the next change. */
export function openList<Item extends { id: string }>(
  file: string,
  isSound: (stored: Record<string, unknown>) => boolean,
): SavedList<Item> {
  const isItem = (stored: unknown) => isRecord(stored) && typeof stored.id === 'string' && isSound(stored)
  const store = openStore<Item[]>({
    file,
    read: stored => (Array.isArray(stored) && stored.every(isItem) ? stored : undefined),
    empty: () => [],
    indent: 2,
    // They hold what the user typed, and text of pages behind a sign-in.
    mode: 0o600,
  })
  /** So that taking a change back takes no other with it. */
  const inTurn = oneAtATime()

  return {
    all: () => store.value,
    find: id => store.value.find(item => item.id === id),
    change: edit =>
      inTurn(async () => {
        const before = store.value
        store.value = edit(before)
        try {
          await store.commit()
        } catch (error) {
          store.value = before
          throw new Error(
            `The change could not be saved (${(error as NodeJS.ErrnoException).code ?? error}).`,
          )
        }
      }),
    note: (id, fields) =>
      inTurn(async () => {
        if (!store.value.some(item => item.id === id)) return
        store.value = withFields(store.value, id, fields)
        await store.commit().catch(swallow)
      }),
  }
}
