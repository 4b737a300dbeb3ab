import { statfsSync } from 'node:fs'

/** Whether the folder's disk has room for so many bytes. Some network drives tell no size at all. */
export function hasRoom(folder: string, bytes: number): boolean {
  const { blocks, bavail, bsize } = statfsSync(folder)
  return blocks === 0 || bavail * bsize >= bytes
}
