import { mayLeadTo } from '../../ext/addresses.ts'
import { DROPPED_FILE } from '../../messages/windows/droppedFile.ts'
import { ipc } from './ipc.ts'

const names = globalThis as unknown as Record<string, unknown>

/** Only the main process can learn where a dropped file lies. It finds the file here while the request runs. */
export async function withDroppedFile<Answer>(file: File, request: () => Promise<Answer>): Promise<Answer> {
  names[DROPPED_FILE] = file
  try {
    return await request()
  } finally {
    delete names[DROPPED_FILE]
  }
}

/** Of a link or a file. A page says itself what is dragged out of it, and leads nowhere that a click there would not. */
export async function droppedAddress(data: DataTransfer | null): Promise<string | undefined> {
  const link = data?.getData('URL')
  if (link && mayLeadTo(link)) return link
  const file = data?.files[0]
  return file && withDroppedFile(file, () => ipc.invoke('getDroppedFileURL'))
}
