import type { Engine } from '../engine/engine.ts'
import { evaluate } from '../protocol/evaluate.ts'
import type { Session } from '../protocol/session.ts'

export interface HiddenTarget {
  readonly session: Session
  /** Calls a function of the page, given as its source, and gives what it answers. */
  run(source: string, ...args: unknown[]): Promise<unknown>
  /** Opens the engine's developer tools for it, or brings them forward. */
  inspect(): Promise<void>
  close(): void
}

/** Not for a worker: that would stop the whole engine. */
export async function inspectTarget({ browser }: Engine, targetId: string): Promise<void> {
  const tools = await browser.send('Target.openDevTools', { targetId })
  await browser.send('Target.activateTarget', { targetId: tools.targetId })
}

/** A page without a window. The engine makes one only once it has had a window. `prepare` comes before the load. */
export async function openHidden(
  engine: Engine,
  url: string,
  prepare?: (session: Session) => Promise<unknown>,
): Promise<HiddenTarget> {
  const { browser } = engine
  const { targetId } = await browser.send('Target.createTarget', { url: 'about:blank', hidden: true })
  const close = () => browser.tell('Target.closeTarget', { targetId })
  try {
    const session = await engine.attach(targetId)
    await Promise.all([session.send('Page.enable'), prepare?.(session)])
    const { errorText } = await session.send('Page.navigate', { url })
    if (errorText) throw new Error(`${url} could not be opened (${errorText}).`)
    const run: HiddenTarget['run'] = (source, ...args) =>
      evaluate(session, { expression: `(${source})(...${JSON.stringify(args)})` })
    return { session, run, close, inspect: () => inspectTarget(engine, targetId) }
  } catch (error) {
    close()
    throw error
  }
}
