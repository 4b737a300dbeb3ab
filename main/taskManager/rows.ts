import type { ProcessItem, ProcessRow } from '../../messages/taskManager.ts'
import type { ProcessFigures } from '../../platform/processes/processes.ts'

/** The first of these that a process holds gives it its name. */
const RANK = ['ui', 'service', 'devtools', 'other', 'tab', 'extension', 'worker', 'subframe'] as const
const OF_THE_BROWSER: readonly ProcessItem['kind'][] = ['ui', 'service', 'devtools', 'other']

export const KEY_RE = /^p\d{1,10}-\d{1,16}$/
export const keyOf = ({ pid, created }: ProcessFigures): string => `p${pid}-${Math.round(created)}`

export const oneDecimal = (value: number): number => Math.round(value * 10) / 10

function classify({ type, name }: ProcessFigures, items: ProcessItem[]): Pick<ProcessRow, 'kind' | 'label'> {
  const short = name.slice(0, 80)
  if (type === 'Browser') return { kind: 'browser', label: 'Browser' }
  if (type === 'GPU') return { kind: 'gpu', label: 'GPU process' }
  if (type === 'Utility') return { kind: 'utility', label: `Utility: ${short || 'service'}` }
  if (type !== 'Tab') return { kind: 'system', label: short ? `${type}: ${short}` : type }
  const [first] = RANK.flatMap(kind => items.filter(item => item.kind === kind))
  if (!first) return { kind: 'renderer', label: 'Renderer (spare or not identified yet)' }
  return { kind: first.kind, label: 'label' in first ? first.label : '' }
}

const killable = ({ type }: ProcessFigures, items: ProcessItem[]) =>
  type === 'Tab' &&
  items.some(({ kind }) => kind === 'tab' || kind === 'extension') &&
  !items.some(({ kind }) => OF_THE_BROWSER.includes(kind))

export function rowOf(figures: ProcessFigures, items: ProcessItem[], cpu: number): ProcessRow {
  const { pid, type, workingSet, privateMemory } = figures
  return {
    key: keyOf(figures),
    pid,
    processType: type,
    ...classify(figures, items),
    memory: privateMemory ?? workingSet,
    privateMemory: privateMemory !== undefined,
    workingSet,
    cpu: oneDecimal(cpu),
    killable: killable(figures, items),
    items,
  }
}
