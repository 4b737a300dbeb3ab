import { writeFile } from 'node:fs/promises'
import { explainFault } from '../services/download.ts'
import { toSinglePage } from '../snapshot.ts'
import type { Guest } from './guest.ts'

const LIMIT = 60_000

/** Writes the page as it stands now, with its resources, as one HTML file. */
export async function savePage({ session }: Guest, path: string): Promise<void> {
  const { data } = await session.send('Page.captureSnapshot', { format: 'mhtml' }, LIMIT)
  await writeFile(path, toSinglePage(data)).catch(error => {
    throw new Error(explainFault(error, path))
  })
}
