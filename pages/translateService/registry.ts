import { isRecord } from '../../messages/define.ts'

interface ModelFile {
  name: string
  modelType: string
  /** The engine takes no file that has another. */
  expectedSha256Hash?: string
}

export interface ModelPair {
  from: string
  to: string
  files: Record<string, ModelFile>
}

const isFinished = (entry: [string, unknown]): entry is [string, ModelFile] =>
  isRecord(entry[1]) && typeof entry[1].name === 'string' && entry[1].modelType === 'prod'

/** The pairs of languages for which a registry has a finished model, with the whole address of each file. */
export function readRegistry(registry: unknown, modelBaseUrl: string): ModelPair[] {
  if (!isRecord(registry)) throw new Error('The model registry is not a record')
  return Object.entries(registry).flatMap(([pair, parts]) => {
    const entries = isRecord(parts) ? Object.entries(parts) : []
    if (entries.length === 0 || !entries.every(isFinished)) return []
    const files = entries.map(([part, file]) => [
      part,
      { ...file, name: `${modelBaseUrl}/${pair}/${file.name}` },
    ])
    return { from: pair.slice(0, 2), to: pair.slice(2, 4), files: Object.fromEntries(files) }
  })
}
