const PAUSE = 500

const MODIFIERS = ['Shift', 'Control', 'Alt', 'Meta']

/**
 * Until the user has stopped typing for a moment, and so has seen the panel, no key but Escape acts in it. Then they can
 * fill in its fields and go from one to the next; any other key, such as the Enter behind a word, needs a moment of its
 * own, unless `isOverAfterPause`: they were not typing yet when the panel came.
 */
export function ignoreTyping(panel: HTMLElement, isOverAfterPause = false): void {
  let lastKey = performance.now()
  let hasPaused = false
  panel.addEventListener(
    'keydown',
    event => {
      const { key, target, timeStamp } = event
      if (MODIFIERS.includes(key)) return
      const isAfterPause = timeStamp - lastKey > PAUSE
      hasPaused ||= isAfterPause
      const isText = target instanceof HTMLInputElement && key !== 'Enter'
      const isMove = /^(?:Tab$|Arrow)/.test(key)
      // Who goes to a button means to press it.
      if (!hasPaused || !isMove) lastKey = timeStamp
      if (key === 'Escape' || isAfterPause || (hasPaused && (isOverAfterPause || isText || isMove))) return
      event.preventDefault()
      event.stopImmediatePropagation()
    },
    true,
  )
}

/**
 * A page that asks for quick clicks can have its button where the panel's will be: until the user has paused, none acts
 * but Cancel, which gives the page nothing. The second half of a double click on the page was not meant for that either.
 */
export function ignoreQuickClicks(panel: HTMLElement, cancel: HTMLElement): void {
  let lastClick = performance.now()
  let hasPaused = false
  function onClick(event: MouseEvent): void {
    const { timeStamp, target, detail } = event
    hasPaused ||= timeStamp - lastClick > PAUSE
    lastClick = timeStamp
    const isCancel = target === cancel && detail < 2
    if (!hasPaused && !isCancel) event.stopImmediatePropagation()
  }
  for (const type of ['click', 'dblclick'] as const) panel.addEventListener(type, onClick, true)
}
