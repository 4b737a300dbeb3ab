/** From this many pixels on, a press that moves the window is no click. */
const DRAG_DISTANCE = 10

/** Dragging the window by one of its handles must not also click what lies under the pointer. */
export function guardDragClicks(): void {
  let isHeld = false
  let isDragging = false
  let distance = 0

  document.body.addEventListener('mousedown', () => {
    isHeld = true
    isDragging = false
    distance = 0
  })
  document.body.addEventListener('mouseup', () => {
    isHeld = false
  })
  for (const handle of document.querySelectorAll('.windowDragHandle')) {
    handle.addEventListener('mousemove', event => {
      if (!isHeld) return
      const { movementX, movementY } = event as MouseEvent
      isDragging = true
      distance += Math.abs(movementX) + Math.abs(movementY)
    })
  }
  document.body.addEventListener(
    'click',
    event => {
      if (!isDragging || distance < DRAG_DISTANCE) return
      event.stopImmediatePropagation()
      isDragging = false
    },
    true,
  )
}
