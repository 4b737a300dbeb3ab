import { constants } from 'node:fs'
import { copyFile, mkdir, rm } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { isBotId } from '../../ext/pageBot/names.ts'
import type { Outcome } from '../../messages/define.ts'
import type { BuildResult, Knowledge, KnowledgeBase } from '../../messages/pageBot.ts'
import { numberedName } from '../../platform/files.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { refuse } from '../util/answers.ts'
import { asList, asRecord, asText } from '../util/json.ts'
import { showOpenDialog } from '../windows/dialogs.ts'
import { readBuildResults, readSummary } from './answers.ts'
import { inSetupLine } from './config.ts'
import { kbDir, kbNotesFile, listFolder, readJson, readText, readToChange, writeWhole } from './folder.ts'
import { askBot } from './run.ts'

const DOCUMENTS = ['pdf', 'docx', 'pptx', 'xlsx', 'txt', 'md', 'csv', 'json', 'html', 'htm']

const filesDir = (base: string) => join(kbDir(base), 'files')
export const sourcesFile = (base: string) => join(kbDir(base), 'sources.json')

const urlsIn = (sources: unknown) => asList(asRecord(sources).urls).map(asText).filter(Boolean)

/** Gives the name under which the copy is kept. */
async function keepFile(file: string, folder: string): Promise<string> {
  for (let number = 1; ; number++) {
    const name = numberedName(basename(file), number)
    try {
      await copyFile(file, join(folder, name), constants.COPYFILE_EXCL)
      return name
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    }
  }
}

export async function addFiles(base: string, parent: NativeWindow): Promise<Outcome<{ added: string[] }>> {
  const folder = filesDir(base)
  const files = await showOpenDialog({
    parent,
    title: 'Add files to this knowledge base',
    filters: [{ name: 'Documents', extensions: DOCUMENTS }],
    properties: ['openFile', 'multiSelections'],
  })
  const added: string[] = []
  if (files.length > 0) await mkdir(folder, { recursive: true })
  for (const file of files) added.push(await keepFile(file, folder))
  return { ok: true, added }
}

export async function removeFile({ base, name }: { base: string; name: string }): Promise<Outcome> {
  const isBareName = name !== '' && basename(name) === name && !name.startsWith('.')
  if (!isBareName) return refuse('Bad file name')
  await rm(join(filesDir(base), name), { force: true })
  return { ok: true }
}

const changeUrls = (base: string, change: (urls: string[]) => string[]): Promise<Outcome> =>
  inSetupLine(async () => {
    const file = sourcesFile(base)
    const { value } = await readToChange(file)
    await writeWhole(file, JSON.stringify({ ...value, urls: change(urlsIn(value)) }, undefined, 1))
    return { ok: true }
  })

export async function addUrl({ base, url }: { base: string; url: string }): Promise<Outcome> {
  if (!URL.canParse(url.trim())) return refuse('That is not a web address.')
  const { href, protocol } = new URL(url.trim())
  if (!/^https?:$/.test(protocol)) return refuse('Use an http or https address.')
  return changeUrls(base, urls => (urls.includes(href) ? urls : [...urls, href]))
}

export const removeUrl = ({ base, url }: { base: string; url: string }): Promise<Outcome> =>
  changeUrls(base, urls => urls.filter(each => each !== url))

export async function buildKnowledge(base: string): Promise<Outcome<{ results: BuildResult[] }>> {
  if (!isBotId(base)) return refuse('Bad knowledge base id')
  const { answer, error } = await askBot(['--build-knowledge', '--kb', base], readBuildResults, 180_000)
  return answer ? { ok: true, results: answer } : refuse(error)
}

/** The notes are read here, as they must be on the screen also when the bot can't tell what it knows. */
export async function readKnowledge(bases: readonly KnowledgeBase[]): Promise<Record<string, Knowledge>> {
  const { answer: summary = {} } = await askBot(['--knowledge-summary'], readSummary, 30_000)
  const read = async ({ id }: KnowledgeBase): Promise<[string, Knowledge]> => {
    const notes = await readText(kbNotesFile(id)).then(
      text => text ?? '',
      () => undefined,
    )
    const sources = summary[id] ?? {
      files: (await listFolder(filesDir(id))).map(name => ({ name })),
      urls: urlsIn(await readJson(sourcesFile(id))).map(url => ({ url })),
    }
    return [id, { ...sources, notes }]
  }
  return Object.fromEntries(await Promise.all(bases.map(read)))
}
