import { type Stats, statSync } from 'node:fs'

function statOf(path: string): Stats | undefined {
  try {
    return statSync(path)
  } catch {
    return undefined
  }
}

export const isFile = (path: string): boolean => statOf(path)?.isFile() ?? false
export const isFolder = (path: string): boolean => statOf(path)?.isDirectory() ?? false
