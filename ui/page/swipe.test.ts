import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type Movement, readSwipe, type ScrollRoom } from './swipe.ts'

const edge: ScrollRoom = { left: 0, right: 0 }

/** A movement to one side, in pixels; to the left when negative. */
const move = (horizontal: number, vertical = 0): Movement => ({
  horizontal,
  vertical,
  rightward: Math.max(0, horizontal),
  leftward: Math.max(0, -horizontal),
})

test('only a long, level swipe at the edge of the page leaves it', () => {
  const cases: [what: string, ...Parameters<typeof readSwipe>, meant: ReturnType<typeof readSwipe>][] = [
    ['to the left', move(-151), edge, 1, 'back'],
    ['to the right', move(151), edge, 1, 'forward'],
    ['too short', move(-150), edge, 1, undefined],
    ['too short on an enlarged page', move(-290), edge, 2, undefined],
    ['askew', move(-200, 70), edge, 1, undefined],
    ['in a scrolled page', move(-200), { left: 10, right: 0 }, 1, undefined],
    ['in a page that still scrolls', move(400), { left: 0, right: 100 }, 1, undefined],
    ['to and fro', { ...move(-200), rightward: 50, leftward: 250 }, edge, 1, undefined],
  ]
  for (const [what, movement, room, zoomFactor, meant] of cases) {
    assert.equal(readSwipe(movement, room, zoomFactor), meant, what)
  }
})
