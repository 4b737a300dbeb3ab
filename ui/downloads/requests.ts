import type { DownloadAnswer, OpenAnswer } from '../../messages/downloads.ts'
import { reported } from '../elements/dialogParts.ts'
import { ipc } from '../util/ipc.ts'

export const requestOpen = (id: string, token?: string): Promise<OpenAnswer> =>
  reported(ipc.invoke('dl:open', { id, token }), 'Could not open the file.')

export const showItem = (id: string): Promise<DownloadAnswer> =>
  reported(ipc.invoke('dl:show', id), 'Could not show the file.')
