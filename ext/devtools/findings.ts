import type { AuditItem, AuditSection } from '../../messages/devtools.ts'

const MAX_ITEMS = 50

export const newSection = (id: AuditSection['id'], title: string): AuditSection => ({
  id,
  title,
  status: 'pass',
  items: [],
  more: 0,
  note: '',
})

/** A finding beyond `limit` is only counted, so `describe` may be costly. */
export function addFinding(
  section: AuditSection,
  level: AuditItem['level'],
  describe: () => Omit<AuditItem, 'level'>,
  limit = MAX_ITEMS,
): void {
  if (section.status !== 'fail') section.status = level
  if (section.items.length < limit) section.items.push({ level, ...describe() })
  else section.more++
}

/** With the number of its findings. */
export const sectionTitle = ({ title, items, more }: AuditSection): string =>
  items.length > 0 ? `${title} (${items.length + more})` : title
