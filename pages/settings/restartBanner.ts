import { change, follow } from './change.ts'

const banner = () => document.getElementById('restart-required-banner')!

/** For a change that takes effect at the next start; the notice stays until then, also in a page opened later. */
export function showRestartRequiredBanner(): void {
  banner().hidden = false
  change('restartNow', true)
}

export function followRestartBanner(): void {
  follow('restartNow', isNeeded => {
    banner().hidden = isNeeded !== true
  })
}
