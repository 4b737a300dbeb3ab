import { swallow } from '../debug.ts'

type Step = () => void | Promise<void>

/**
 * Runs steps in the order in which they come. One that has to wait holds back those after it; all others run at
 * once.
 */
export function inOrder(): (step: Step) => void {
  let held: Step[] | undefined

  async function runHeld(first: Promise<void>): Promise<void> {
    await first.catch(swallow)
    while (held?.length) await held.shift()?.()
    held = undefined
  }

  return step => {
    if (held) {
      held.push(step)
      return
    }
    const running = step()
    // What an event's raising answers is nothing to wait for.
    if (!(running instanceof Promise)) return
    held = []
    runHeld(running)
  }
}
