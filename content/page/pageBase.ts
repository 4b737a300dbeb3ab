const SCROLL_SETTLES = 200

/** Tells the window what it can't see from outside: wheel movements and how far the page is scrolled. */
export function reportMovement(): void {
  addEventListener(
    'wheel',
    event => {
      if (!event.isTrusted) return
      const { deltaX, deltaY, metaKey, ctrlKey, defaultPrevented, clientX, clientY } = event
      corvellaPage.send('wheel-event', {
        deltaX,
        deltaY,
        metaKey,
        ctrlKey,
        defaultPrevented,
        clientX,
        clientY,
        isInFrame: !corvellaPage.isTopFrame,
      })
    },
    { passive: true },
  )
  if (!corvellaPage.isTopFrame) return

  let timer: ReturnType<typeof setTimeout> | undefined
  addEventListener(
    'scroll',
    () => {
      clearTimeout(timer)
      timer = setTimeout(
        () => corvellaPage.send('scroll-position-change', Math.round(scrollY)),
        SCROLL_SETTLES,
      )
    },
    { passive: true },
  )
}
