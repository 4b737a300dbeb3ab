import { receive, send } from './line.ts'

/** Frames with a process of their own. */
const foreign = new Set<HTMLElement>()

/**
 * In a guest, the engine hands what such a frame prints to the window's page, and the guest's waits for it for ever. So
 * its place stays empty on paper. An animation leaves no trace in the element.
 */
export function printWithoutForeignFrames(): void {
  let hidden: Animation[] = []
  receive('foreignFrame', ({ frame }) => {
    for (const each of foreign) if (!each.isConnected) foreign.delete(each)
    foreign.add(frame)
  })
  addEventListener('beforeprint', () => {
    send({ type: 'print', isOpen: true })
    for (const frame of foreign)
      hidden.push(frame.animate({ visibility: ['hidden', 'hidden'] }, { duration: Infinity }))
  })
  addEventListener('afterprint', () => {
    send({ type: 'print', isOpen: false })
    for (const animation of hidden) animation.cancel()
    hidden = []
  })
}
