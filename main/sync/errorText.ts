import { cleanText } from '../../ext/cleanText.ts'
import { isRecord } from '../../messages/define.ts'
import { messageOf } from '../util/errors.ts'
import { isAbort, retrySeconds, SyncError, UnreachableError } from './errors.ts'

const hasReason = ({ body }: SyncError): boolean => isRecord(body) && typeof body.error === 'string'

function signInText(error: SyncError, context: 'login' | 'handoff' | undefined): string | undefined {
  if (error.status === 401) {
    if (context === 'login') return 'Sign-in failed. Check your email address and mailbox password.'
    if (context === 'handoff') return 'Sign in with Brimvale did not finish. Try again.'
    return 'Your sync sign-in expired or was revoked. Sign in again.'
  }
  if (error.status !== 503 || context !== 'login') return undefined
  return hasReason(error)
    ? 'The mail server could not be reached. Try again later.'
    : 'The sync server is not available right now. Try again later.'
}

/** What the user is told of a failed request. `context` names the way of a sign-in. */
export function errorText(error: unknown, context?: 'login' | 'handoff'): string {
  if (error instanceof UnreachableError || isAbort(error)) return 'Could not reach the sync server.'
  if (!(error instanceof SyncError)) return cleanText(messageOf(error), 300) || 'Something went wrong.'
  const ofSignIn = signInText(error, context)
  if (ofSignIn) return ofSignIn

  const { status } = error
  if (status === 429) {
    const minutes = Math.max(Math.ceil(retrySeconds(error) / 60), 1)
    return `Too many attempts. Try again in ${minutes} ${minutes === 1 ? 'minute' : 'minutes'}.`
  }
  if (status === 413) return 'Sync storage is full (quota).'
  if (status >= 500) return `The sync server had a problem (HTTP ${status}). Try again later.`
  if (status > 0 && !hasReason(error)) {
    return `The sync server gave an unexpected answer (HTTP ${status}). Check the server address under Advanced.`
  }
  return cleanText(error.message, 300)
}
