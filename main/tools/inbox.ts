import { type InboxKind, KINDS } from '../../messages/tools.ts'

const INBOX_MAX = 50
/** Five MiB in base64. */
const MAX_PNG = 6_990_510
const LIMITS = { text: 60_000, markdown: 60_000, imageUrl: 4000, alt: 1000, png: MAX_PNG, note: 300 }

/** Of the fields in `LIMITS` an item has those of its kind that are not empty; `png` is plain base64. */
export interface NewItem extends Partial<Record<keyof typeof LIMITS, string>> {
  kind: InboxKind
  url: string
  title: string
}

export interface InboxItem extends NewItem {
  id: number
  time: number
}

/** What the user has sent to Claude Code. It is never written anywhere. */
export interface Inbox {
  /** Gives the item's id; throws when it is refused. */
  add(item: NewItem): number
  /** Oldest first. */
  list(): InboxItem[]
  remove(id: number): boolean
  /** Gives how many there were. */
  clear(): number
  count(): number
}

const isPng = (png: string) => png.length <= MAX_PNG && /^[A-Za-z0-9+/]+=*$/.test(png)

export function createInbox(onChange: (count: number) => void): Inbox {
  let items: InboxItem[] = []
  let lastId = 0

  function keep(kept: InboxItem[]): number {
    const removed = items.length - kept.length
    items = kept
    if (removed > 0) onChange(items.length)
    return removed
  }

  return {
    add(item) {
      const { kind, url, title, png } = item
      if (!KINDS.includes(kind)) throw new Error('Unknown inbox item kind')
      if (png !== undefined && !isPng(png)) throw new Error('Bad image')
      const id = ++lastId
      const added: InboxItem = {
        id,
        kind,
        url: url.slice(0, 4000),
        title: title.slice(0, 500),
        time: Date.now(),
      }
      for (const field of Object.keys(LIMITS) as (keyof typeof LIMITS)[]) {
        if (item[field]) added[field] = item[field].slice(0, LIMITS[field])
      }
      items = [...items, added].slice(-INBOX_MAX)
      onChange(items.length)
      return id
    },
    list: () => items.map(item => ({ ...item })),
    remove: id => keep(items.filter(item => item.id !== id)) > 0,
    clear: () => keep([]),
    count: () => items.length,
  }
}
