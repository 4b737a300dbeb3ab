import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import writeFileAtomic from 'write-file-atomic'
import { clamp } from '../../ext/clamp.ts'
import type { Rectangle } from '../../platform/windows/nativeWindow.ts'

export interface SavedBounds extends Rectangle {
  maximized: boolean
}

const fileIn = (userDataPath: string) => join(userDataPath, 'windowBounds.json')

const isBounds = (value: unknown): value is SavedBounds => {
  const { x, y, width, height } = (value ?? {}) as Partial<SavedBounds>
  return [x, y, width, height].every(Number.isFinite)
}

/** Where the last window stood when it was closed. */
export function readWindowBounds(userDataPath: string): SavedBounds | undefined {
  try {
    const stored: unknown = JSON.parse(readFileSync(fileIn(userDataPath), 'utf8'))
    return isBounds(stored) ? stored : undefined
  } catch {
    return undefined
  }
}

export function writeWindowBounds(userDataPath: string, bounds: SavedBounds): void {
  try {
    writeFileAtomic.sync(fileIn(userDataPath), JSON.stringify(bounds), { fsync: false })
  } catch (error) {
    console.warn('The place of the window could not be saved:', error)
  }
}

/** Moves a window into a display's work area; one that is too large starts at its left or top edge. */
export const fitInto = (area: Rectangle, { x, y, width, height }: Rectangle): Rectangle => ({
  x: clamp(x, area.x, area.x + area.width - width),
  y: clamp(y, area.y, area.y + area.height - height),
  width: clamp(width, 0, area.width),
  height: clamp(height, 0, area.height),
})
