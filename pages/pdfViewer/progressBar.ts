import { byId } from '../shared/viewer/settingsMenu.ts'

const FIRST_STEP = 0.05
const CREEP_STEP = 0.002
const CREEP_INTERVAL = 250
const CREEP_END = 0.125
const LINGERS = 200

export interface Progress {
  /** Shows the bar after a delay, unless `isQuick` by then. */
  showAfter(delay: number, isQuick?: () => boolean): void
  /** Adds a share of the whole. */
  incrementProgress(amount: number): void
  finish(): void
}

/** The progress of some work, shown along the top of the page only if the work turns out to be long. */
export function startProgress(): Progress {
  const element = byId('progress-bar')
  let progress = 0
  let isEnabled = false

  function incrementProgress(amount: number): void {
    progress += amount
    if (!isEnabled) return
    isEnabled = progress < 1
    element.hidden = false
    element.style.translate = isEnabled ? `${progress * 90 - 100}%` : '0'
    if (!isEnabled) setTimeout(() => element.toggleAttribute('hidden', true), LINGERS)
  }

  function creep(): void {
    if (progress >= CREEP_END) return
    incrementProgress(CREEP_STEP)
    setTimeout(creep, CREEP_INTERVAL)
  }

  return {
    showAfter(delay, isQuick) {
      setTimeout(() => {
        if (progress >= 1 || isQuick?.()) return
        isEnabled = true
        incrementProgress(FIRST_STEP)
        setTimeout(creep, CREEP_INTERVAL)
      }, delay)
    },
    incrementProgress,
    finish: () => incrementProgress(1),
  }
}

const LONG_WORK = 300

/** Does work that the user waits for, and that reports each share of it that is done. */
export function withProgress<Result>(
  work: (onProgress: (share: number) => void) => Promise<Result>,
): Promise<Result> {
  const progress = startProgress()
  progress.showAfter(LONG_WORK)
  return work(progress.incrementProgress).finally(progress.finish)
}
