import type { AnswerOf, Refusal } from '../../messages/define.ts'
import type { ToMain } from '../../messages/index.ts'
import { type Handler, handle } from '../../platform/router.ts'

export const refuse = (error: string): Refusal => ({ ok: false, error })

/** For answers that have no `ok` when they fail. */
export const failure = ({ message }: Error) => ({ error: message })

/** The messages whose callers understand a refusal. */
type Refusable = {
  [Name in keyof ToMain]: Refusal extends AnswerOf<ToMain[Name]> ? Name : never
}[keyof ToMain]

/**
 * Answers a feature's messages. What a handler throws becomes the refusal that its caller shows. While there is a
 * `reason` to refuse them all, no handler is asked.
 */
export function answerAll<Name extends Refusable>(
  feature: string,
  handlers: { [Each in Name]: Handler<Each> },
  reason: () => string | undefined = () => undefined,
): void {
  for (const name of Object.keys(handlers) as Name[]) {
    const answer = handlers[name] as (...args: unknown[]) => unknown
    const answerOrRefuse = async (...args: unknown[]) => {
      const refused = reason()
      if (refused) return refuse(refused)
      try {
        return await answer(...args)
      } catch (error) {
        const text = (error instanceof Error && error.message) || 'Something went wrong.'
        console.warn(`[${feature}]`, text)
        return refuse(text)
      }
    }
    handle(name, answerOrRefuse as Handler<Name>)
  }
}
