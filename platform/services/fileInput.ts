import { readdir } from 'node:fs/promises'
import path from 'node:path'
import type { Protocol } from 'devtools-protocol'
import type { FileFilter, OpenDialogOptions } from '../../messages/windows/windows.ts'
import { swallow } from '../debug.ts'
import type { Session } from '../protocol/session.ts'

/** Gives the chosen paths, none after a cancel. The frame is the one with the input. */
export type ChooseFiles = (options: OpenDialogOptions, frameId: string) => Promise<string[]>

const ALL_FILES: FileFilter = { name: '*.*', extensions: ['*'] }

const EXTENSIONS: Record<string, string> = {
  'application/json': 'json',
  'application/pdf': 'pdf',
  'application/zip': 'zip',
  'audio/*': 'aac flac m4a mp3 oga ogg opus wav weba',
  'image/*': 'apng avif bmp gif ico jpeg jpg png svg tif tiff webp',
  'image/gif': 'gif',
  'image/jpeg': 'jpeg jpg',
  'image/png': 'png',
  'image/svg+xml': 'svg',
  'image/webp': 'webp',
  'text/csv': 'csv',
  'text/html': 'htm html',
  'text/plain': 'txt',
  'video/*': 'avi m4v mkv mov mp4 mpeg ogv webm',
  'video/mp4': 'm4v mp4',
  'video/webm': 'webm',
}

/**
 * The files that an input's `accept` names, and all files as the second choice. A type that we have no ending for
 * must not hide its files: then there is no filter at all.
 */
export function filtersFor(accept: string): FileFilter[] {
  const kinds = accept.toLowerCase().split(',')
  const extensions = kinds
    .map(kind => kind.trim())
    .filter(Boolean)
    .flatMap(kind => (kind.startsWith('.') ? [kind.slice(1)] : (EXTENSIONS[kind]?.split(' ') ?? ['*'])))
  if (extensions.length === 0 || extensions.includes('*')) return []
  const unique = [...new Set(extensions)]
  return [{ name: unique.map(extension => `*.${extension}`).join(' '), extensions: unique }, ALL_FILES]
}

function attributesOf({ attributes = [] }: Protocol.DOM.Node): Map<string, string> {
  const names = attributes.filter((_, index) => index % 2 === 0)
  return new Map(names.map((name, index) => [name, attributes[index * 2 + 1] ?? '']))
}

async function answer(
  page: Session,
  input: string,
  { frameId, mode }: Protocol.Page.FileChooserOpenedEvent,
  choose: ChooseFiles,
): Promise<void> {
  const { node } = await page.send('DOM.describeNode', { objectId: input })
  const attributes = attributesOf(node)
  const isForFolder = attributes.has('webkitdirectory')
  const wanted: OpenDialogOptions = {
    filters: filtersFor(attributes.get('accept') ?? ''),
    properties: [
      isForFolder ? 'openDirectory' : 'openFile',
      ...(mode === 'selectMultiple' ? (['multiSelections'] as const) : []),
    ],
  }
  const chosen = await choose(wanted, frameId)
  const files = isForFolder ? (await Promise.all(chosen.map(filesIn))).flat() : chosen
  if (files.length === 0) {
    // A page that is gone needs no answer.
    await callInput(page, input, TELL_OF_CANCEL).catch(swallow)
    return
  }
  if (isForFolder) {
    const base = path.dirname(chosen[0]!)
    const places = files.map(file => path.relative(base, file).replaceAll(path.sep, '/'))
    await callInput(page, input, EXPECT_FOLDER, places)
  }
  await page.send('DOM.setFileInputFiles', { objectId: input, files })
}

/** Links are left out, as in the engine: they could lead to any other file. */
async function filesIn(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  const found = entries.map(entry => {
    const full = path.join(folder, entry.name)
    if (entry.isDirectory()) return filesIn(full)
    return entry.isFile() ? [full] : []
  })
  return (await Promise.all(found)).flat()
}

const TELL_OF_CANCEL = `function () { this.dispatchEvent(new Event('cancel', { bubbles: true })) }`

/**
 * The engine reads no folder for a guest. So the input takes single files for a moment, and each is given its place in the
 * folder before the page hears of it. Files that the input has already would raise no event. Forms and scripts name what
 * they send by that place.
 */
const EXPECT_FOLDER = `function (places) {
  const { multiple } = this
  Object.assign(this, { value: '', webkitdirectory: false, multiple: true })
  this.addEventListener('input', () => {
    Object.assign(this, { webkitdirectory: true, multiple })
    places.forEach((value, index) => Object.defineProperty(this.files[index], 'webkitRelativePath', { value }))
  }, { capture: true, once: true })
  for (const way of ['append', 'set']) {
    const add = FormData.prototype[way]
    if (add.knowsPlaces) continue
    FormData.prototype[way] = function (...entry) {
      const [, file] = entry
      if (entry.length === 2 && file instanceof File && file.webkitRelativePath) entry.push(file.webkitRelativePath)
      return add.apply(this, entry)
    }
    FormData.prototype[way].knowsPlaces = true
  }
  this.form?.addEventListener('formdata', ({ formData }) => {
    const entries = [...formData]
    for (const [name] of entries) formData.delete(name)
    for (const entry of entries) formData.append(...entry)
  }, true)
}`

const callInput = (page: Session, input: string, code: string, value?: string[]) =>
  page.send('Runtime.callFunctionOn', {
    objectId: input,
    functionDeclaration: code,
    arguments: [{ value }],
  })

/** The page may have put its input nowhere: only who holds it keeps it until the user has chosen. */
async function withInput(
  page: Session,
  backendNodeId: number | undefined,
  work: (input: string) => Promise<void>,
): Promise<void> {
  if (backendNodeId === undefined) return
  const { object } = await page.send('DOM.resolveNode', { backendNodeId })
  const objectId = object.objectId!
  await work(objectId).finally(() => page.tell('Runtime.releaseObject', { objectId }))
}

/** Answers a page's file inputs (one frame process's, like all sessions) in place of the engine's own dialog. */
export async function answerFileInputs(
  page: Session,
  choose: ChooseFiles,
  isForUser = (_frameId: string) => true,
): Promise<void> {
  let asking: Protocol.Page.FileChooserOpenedEvent | undefined
  page.on('Page.fileChooserOpened', event => {
    // Each further click or key on the input asks again, until the chooser has the keyboard.
    if (asking || !isForUser(event.frameId)) return
    asking = event
    const end = () => {
      if (asking === event) asking = undefined
    }
    // As it hears of these files, the page can ask for the next.
    const chooseOnce: ChooseFiles = (...wanted) => choose(...wanted).finally(end)
    withInput(page, event.backendNodeId, input => answer(page, input, event, chooseOnce))
      .catch(error => console.warn('A file input got no answer:', error))
      .finally(end)
  })
  // All at once: a new window answers only when its server has.
  await Promise.all([
    page.send('Page.enable'),
    page.send('Page.setInterceptFileChooserDialog', { enabled: true }),
  ])
}
