/**
 * For a container that is drawn anew as a whole, at moments that the user doesn't choose. While the mouse button or the
 * space bar is down in it the drawing waits: a control that is replaced then never gets its click.
 */
export function betweenPresses(container: HTMLElement, draw: () => void): () => void {
  let isPressed = false
  let isDue = false

  function drawWhenReleased(): void {
    isDue = isPressed
    if (!isPressed) draw()
  }
  function onRelease(): void {
    isPressed = false
    // The click follows at once, and may draw by itself.
    if (isDue) setTimeout(drawWhenReleased)
  }
  const onPress = () => {
    isPressed = true
  }
  container.addEventListener('pointerdown', onPress)
  container.addEventListener('keydown', ({ key }) => key === ' ' && onPress())
  for (const end of ['pointerup', 'pointercancel', 'keyup']) addEventListener(end, onRelease, true)
  addEventListener('blur', onRelease)
  return drawWhenReleased
}
