import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import writeFileAtomic from 'write-file-atomic'

/** The engine reads this file as it starts, so that it does not underline the words in it. */
const fileOf = (userDataPath: string) => join(userDataPath, 'engine', 'Default', 'Custom Dictionary.txt')

/** The words that the user has taught the spelling check. */
export async function readOwnWords(userDataPath: string): Promise<string[]> {
  const text = await readFile(fileOf(userDataPath), 'utf8').catch(() => '')
  // When the engine writes the file itself, it ends it with a checksum.
  return text.split('\n').filter(line => line !== '' && !line.startsWith('checksum_v1 = '))
}

export async function addOwnWord(userDataPath: string, word: string): Promise<void> {
  const words = new Set(await readOwnWords(userDataPath)).add(word)
  await writeFileAtomic(fileOf(userDataPath), [...words, ''].join('\n'))
}
