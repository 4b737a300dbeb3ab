import { debounce } from '../../ext/timing.ts'

/** How often each command was used, by its phrase. */
export type UseCounts = Record<string, number>

const STORED_AS = 'bangUseCounts'
const SAVE_DELAY = 10_000
const HIGHEST = 100

function read(): UseCounts {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(STORED_AS) ?? '{}')
    return Object.fromEntries(Object.entries(stored ?? {}).filter(([, count]) => Number.isInteger(count)))
  } catch {
    return {}
  }
}

/** Counts one use. The counts stay low, so that new habits soon outweigh old ones. */
export function addUse(counts: UseCounts, phrase: string): UseCounts {
  const added = { ...counts, [phrase]: (counts[phrase] ?? 0) + 1 }
  if (added[phrase]! <= HIGHEST) return added
  return Object.fromEntries(
    Object.entries(added)
      .map(([name, count]): [string, number] => [name, Math.floor(count * 0.8)])
      .filter(([, count]) => count >= 2),
  )
}

interface Command {
  phrase: string
  /** How popular it is elsewhere; the browser's own commands have no score and count as much as the best. */
  score?: number
}

/** Puts what is used often first. */
export function rankByUse<Kind extends Command>(commands: readonly Kind[], counts: UseCounts): Kind[] {
  const topScore = Math.max(0, ...commands.map(({ score = 0 }) => score))
  const weightOf = ({ phrase, score }: Kind) => (score || topScore) * ((counts[phrase] ?? 0) + 1)
  return commands.toSorted((a, b) => weightOf(b) - weightOf(a))
}

let known: UseCounts | undefined

/** Read at the first use: a window's start would wait for the engine to open its storage. */
function readOnce(): UseCounts {
  known ??= read()
  return known
}

const save = debounce(() => localStorage.setItem(STORED_AS, JSON.stringify(known)), SAVE_DELAY)

export const bangUseCounts = {
  rank: <Kind extends Command>(commands: readonly Kind[]): Kind[] => rankByUse(commands, readOnce()),

  add(phrase: string): void {
    known = addUse(readOnce(), phrase)
    save()
  },
}
