import { existsSync } from 'node:fs'
import { copyFile, mkdir, readdir, readFile } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import writeFileAtomic from 'write-file-atomic'
import { isBotId } from '../../ext/pageBot/names.ts'
import { isRecord } from '../../messages/define.ts'
import { parseJSON } from '../util/json.ts'
import { builtFile, corvProfile } from '../util/program.ts'

const MAIN_BASE = 'main'

/** The bot is a program of its own; this is where it lives, and where it is told what to do. */
export const botDir = (): string =>
  resolve(process.env.CORVELLA_BOT_DIR || fileURLToPath(builtFile('../tools/page-reply-bot')))

export const inBotDir = (...path: string[]): string => join(botDir(), ...path)

/** There is one bot on a computer, so it belongs to the main profile. */
export const isAvailable = (): boolean => corvProfile.isDefault && existsSync(inBotDir('bot.py'))

function checkId(id: string): void {
  if (!isBotId(id)) throw new Error('Bad knowledge base id')
}

/** The folder with a knowledge base's documents and links. */
export function kbDir(id: string): string {
  checkId(id)
  return id === MAIN_BASE ? inBotDir('knowledge') : inBotDir('knowledge', 'kb', id)
}

export const kbNotesFile = (id: string): string =>
  id === MAIN_BASE ? inBotDir('knowledge.md') : join(kbDir(id), 'notes.md')

const noneIfMissing =
  <Value>(none: Value) =>
  (error: NodeJS.ErrnoException): Value => {
    if (error.code !== 'ENOENT') throw error
    return none
  }

/** Nothing for a file that does not exist. Fails when it is there and can't be read. */
export const readText = (file: string): Promise<string | undefined> =>
  readFile(file, 'utf8').catch(noneIfMissing(undefined))

/** Nothing for a folder that does not exist. */
export const listFolder = (folder: string): Promise<string[]> => readdir(folder).catch(noneIfMissing([]))

/** Nothing for a file that is missing or damaged. */
export const readJson = async (file: string): Promise<unknown> => parseJSON((await readText(file)) ?? '')

/** Writes a file whole or not at all, as the bot may read it at any moment. */
export async function writeWhole(file: string, text: string, mode?: number): Promise<void> {
  await mkdir(dirname(file), { recursive: true })
  await writeFileAtomic(file, text, { mode })
}

const copyName = (file: string) => `${basename(file, '.json')}-damaged-`

/** Reads an object that is about to be changed. One that is damaged is kept as a copy, and counts as empty. */
export async function readToChange(
  file: string,
): Promise<{ value: Record<string, unknown>; isDamaged: boolean }> {
  const text = await readText(file)
  if (text === undefined) return { value: {}, isDamaged: false }
  const value = parseJSON(text)
  if (isRecord(value)) return { value, isDamaged: false }
  await copyFile(file, join(dirname(file), `${copyName(file)}${Date.now()}.json`))
  return { value: {}, isDamaged: true }
}

/** The copies that were kept of this file, and that nobody has put back or deleted yet. */
export async function damagedCopies(file: string): Promise<string[]> {
  const names = await listFolder(dirname(file))
  return names.filter(name => name.startsWith(copyName(file))).map(name => join(dirname(file), name))
}
