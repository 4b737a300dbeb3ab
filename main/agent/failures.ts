import type { Outcome } from '../../messages/define.ts'
import { messageOf } from '../util/errors.ts'

export const isTimeout = (error: unknown): boolean => error instanceof Error && error.name === 'TimeoutError'

/** Shorter ones are fillers for servers that want no key, and would be found in ordinary words. */
const SHORTEST_KEY = 8

/** Servers and HTTP clients quote a key that they refuse. It must reach neither a window nor a log. */
export const withoutKey = (text: string, key: string | undefined): string =>
  key && key.length >= SHORTEST_KEY ? text.replaceAll(key, '[key]') : text

/** The answer to a request of the settings form. */
export async function outcomeOf<Fields extends object>(
  work: () => Promise<Fields>,
): Promise<Outcome<Fields>> {
  try {
    return { ok: true, ...(await work()) }
  } catch (error) {
    return { ok: false, error: isTimeout(error) ? 'The server did not answer in time.' : messageOf(error) }
  }
}
