import { withinLimit } from '../../../platform/timeLimit.ts'
import { abortError } from '../errors.ts'

const late = Symbol('late')

/** What a part of the program answers, unless the run is stopped or the answer takes too long. */
export async function answerOf<Answer>(
  answer: Promise<Answer>,
  signal: AbortSignal,
  limit: number,
  lateText: string,
): Promise<Answer> {
  let stop = () => {}
  const stopped = new Promise<never>((_, reject) => {
    stop = () => reject(abortError())
    signal.addEventListener('abort', stop, { once: true })
  })
  try {
    if (signal.aborted) throw abortError()
    const result = await withinLimit<Answer, typeof late>(Promise.race([answer, stopped]), limit, late)
    if (result === late) throw new Error(lateText)
    return result
  } finally {
    signal.removeEventListener('abort', stop)
  }
}
