import type { Protocol } from 'devtools-protocol'
import type { FileFilter, OpenDialogOptions } from '../../messages/windows/windows.ts'
import { swallow } from '../debug.ts'
import type { Session } from '../protocol/session.ts'

/** Gives the chosen paths, none after a cancel. The frame is the one with the input. */
export type ChooseFiles = (options: OpenDialogOptions, frameId: string) => Promise<string[]>

/** Has an input expect the files of a folder; false if there are none. */
export type ExpectFolder = (folder: string, frameId: string, backendNodeId: number) => Promise<boolean>

interface FileInputOptions {
  choose: ChooseFiles
  expectFolder: ExpectFolder
  isForUser?(frameId: string): boolean
}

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
  { backendNodeId, frameId, mode }: Protocol.Page.FileChooserOpenedEvent,
  { choose, expectFolder }: FileInputOptions,
): Promise<void> {
  if (backendNodeId === undefined) return
  const { node } = await page.send('DOM.describeNode', { backendNodeId })
  const attributes = attributesOf(node)
  const isForFolder = attributes.has('webkitdirectory')
  const wanted: OpenDialogOptions = {
    filters: filtersFor(attributes.get('accept') ?? ''),
    properties: [
      isForFolder ? 'openDirectory' : 'openFile',
      ...(mode === 'selectMultiple' ? (['multiSelections'] as const) : []),
    ],
  }
  const files = await choose(wanted, frameId)
  const [first] = files
  if (!first || (isForFolder && !(await expectFolder(first, frameId, backendNodeId)))) {
    // A page that is gone needs no answer.
    await tellOfCancel(page, backendNodeId).catch(swallow)
    return
  }
  await page.send('DOM.setFileInputFiles', { backendNodeId, files })
}

async function tellOfCancel(page: Session, backendNodeId: number): Promise<void> {
  const { object } = await page.send('DOM.resolveNode', { backendNodeId })
  await page.send('Runtime.callFunctionOn', {
    objectId: object.objectId,
    functionDeclaration: `function () { this.dispatchEvent(new Event('cancel', { bubbles: true })) }`,
  })
}

/** Answers a page's file inputs (one frame process's, like all sessions) in place of the engine's own dialog. */
export async function answerFileInputs(page: Session, options: FileInputOptions): Promise<void> {
  let isChoosing = false
  page.on('Page.fileChooserOpened', event => {
    // Each further click or key on the input asks again, until the chooser has the keyboard.
    if (isChoosing || options.isForUser?.(event.frameId) === false) return
    isChoosing = true
    answer(page, event, options)
      .catch(error => console.warn('A file input got no answer:', error))
      .finally(() => {
        isChoosing = false
      })
  })
  // All at once: a new window answers only when its server has.
  await Promise.all([
    page.send('Page.enable'),
    page.send('Page.setInterceptFileChooserDialog', { enabled: true }),
  ])
}
