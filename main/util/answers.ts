export const refuse = (error: string) => ({ ok: false as const, error })

/** For answers that have no `ok` when they fail. */
export const failure = ({ message }: Error) => ({ error: message })

/** Turns what a handler throws into the refusal that its caller shows. */
export const answering =
  (feature: string) =>
  <Args extends unknown[], Answer>(handler: (...args: Args) => Answer | Promise<Answer>) =>
  async (...args: Args): Promise<Answer | { ok: false; error: string }> => {
    try {
      return await handler(...args)
    } catch (error) {
      const text = (error instanceof Error && error.message) || 'Something went wrong.'
      console.warn(`[${feature}]`, text)
      return { ok: false, error: text }
    }
  }
