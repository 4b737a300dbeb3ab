import { parentPort } from 'node:worker_threads'
import { swallow } from '../debug.ts'
import type { HoldingKeys } from './heldTyping.ts'
import { withDisplay } from './x11Display.ts'

/** While keys are held no program gets what is typed: a thread lets go in time, whatever becomes of ours. */

let letGo = () => {}
const untilDone = () =>
  new Promise<void>(resolve => {
    letGo = resolve
  })

parentPort!.on('message', (message: HoldingKeys | 'letGo') => {
  if (message === 'letGo') return letGo()
  const { window, keys } = message
  withDisplay(display => display.holdAfter(window, keys, untilDone)).catch(swallow)
})
