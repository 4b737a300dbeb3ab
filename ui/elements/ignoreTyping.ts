const TYPING_PAUSE = 500

/**
 * Until the user has stopped typing for a moment, and so has seen the panel, no key but Escape acts in it. Then they can
 * fill in its fields; any other key, such as the Enter behind a word, needs a moment of its own.
 */
export function ignoreTyping(panel: HTMLElement): void {
  let lastKey = performance.now()
  let hasPaused = false
  panel.addEventListener(
    'keydown',
    event => {
      const { key, target, timeStamp } = event
      const isAfterPause = timeStamp - lastKey > TYPING_PAUSE
      lastKey = timeStamp
      hasPaused ||= isAfterPause
      const isText = target instanceof HTMLInputElement && key !== 'Enter'
      if (key === 'Escape' || isAfterPause || (hasPaused && isText)) return
      event.preventDefault()
      event.stopImmediatePropagation()
    },
    true,
  )
}
