import type { DownloadAnswer, OpenAnswer } from '../../messages/downloads.ts'
import { toast } from '../elements/toast.ts'
import { ipc, refusal } from '../util/ipc.ts'

/** Gives the answer to a request, and tells the user of a refusal. */
export async function reported<Answer extends OpenAnswer>(
  request: Promise<Answer>,
  fallback: string,
): Promise<Answer | Extract<DownloadAnswer, { ok: false }>> {
  const answer = await request.catch(refusal)
  if ('error' in answer) toast(answer.error || fallback, true)
  return answer
}

export const requestOpen = (id: string, token?: string): Promise<OpenAnswer> =>
  reported(ipc.invoke('dl:open', { id, token }), 'Could not open the file.')

export const showItem = (id: string): Promise<DownloadAnswer> =>
  reported(ipc.invoke('dl:show', id), 'Could not show the file.')
