/** An answer of the server that is no success, or, with status 0, key settings that were refused before any request. */
export class SyncError extends Error {
  override name = 'SyncError'
  readonly status: number
  /** The answer, when it was JSON. */
  readonly body: unknown
  /** The text of the answer's Retry-After. */
  readonly retryAfter: string | null

  constructor(message: string, status: number, body: unknown = null, retryAfter: string | null = null) {
    super(message)
    this.status = status
    this.body = body
    this.retryAfter = retryAfter
  }
}

export class WrongPassphraseError extends Error {
  override name = 'WrongPassphraseError'

  constructor() {
    super('Wrong sync passphrase.')
  }
}

export class KeyChangedError extends Error {
  override name = 'KeyChangedError'
  readonly currentKeyGen: number

  constructor(currentKeyGen: number) {
    super('The sync key was changed on another device. Unlock with the sync passphrase again.')
    this.currentKeyGen = currentKeyGen
  }
}

export class KeyCheckError extends Error {
  override name = 'KeyCheckError'

  constructor() {
    super('Sync key check failed: the stored key does not match its check value.')
  }
}

/** The server did not answer: no network, no time left, or the request was cancelled. */
export class UnreachableError extends Error {
  override name = 'UnreachableError'

  constructor(cause?: unknown) {
    super('Could not reach the sync server.', { cause })
  }
}

/** The server told neither that it takes a new passphrase, nor afterwards that it has it. */
export class UnconfirmedError extends Error {
  override name = 'UnconfirmedError'

  constructor(cause: unknown) {
    super(
      'The sync server stopped answering, so the new passphrase may hold already. Try again to find out.',
      { cause },
    )
  }
}

/** What a run ends with that a request has stopped. */
export function abortError(): Error {
  const error = new Error('Sync was stopped.')
  error.name = 'AbortError'
  return error
}

export const isAbort = (error: unknown): boolean => error instanceof Error && error.name === 'AbortError'

/** The server has understood a request, and has not done what it asks for. */
export const isRefusal = (error: unknown): boolean =>
  error instanceof SyncError && error.status >= 400 && error.status < 500

/** The start of a Retry-After, in seconds. */
export const retrySeconds = ({ retryAfter }: SyncError): number => {
  const seconds = Number.parseInt(retryAfter ?? '', 10)
  return Number.isNaN(seconds) ? 60 : seconds
}
