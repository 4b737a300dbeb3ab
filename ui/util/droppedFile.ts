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

export const addressOfFile = (file: File): Promise<string> =>
  withDroppedFile(file, () => ipc.invoke('getDroppedFileURL'))
