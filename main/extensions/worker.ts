import { parentPort, workerData } from 'node:worker_threads'
import { type Archive, unzip, writeFiles, zipText } from './install/archive.ts'
import { parseCrx } from './install/crx.ts'
import { bestIcon, localizer, parseManifest, textOr } from './manifest.ts'

const ICON_SIZE = 48

const language: string = workerData
const pieces: Uint8Array[] = []
let zip: Buffer
let archive: Archive

/** The steps of one install, in their order. */
const tasks = {
  /** Tells whose package it is. */
  verify() {
    const crx = parseCrx(Buffer.concat(pieces))
    zip = crx.zip
    return { id: crx.id, publicKey: crx.publicKey.toString('base64') }
  },

  /** Gives what the user is asked about; name and description are in their language. */
  async unpack() {
    archive = await unzip(zip)
    const read = zipText(archive)
    const text = read('manifest.json')
    if (text === null) throw new Error('The package has no manifest.json.')
    const manifest = parseManifest(text)
    const translate = localizer(manifest, read, language)
    return {
      manifest,
      name: translate(textOr(manifest.name, '')),
      description: translate(textOr(manifest.description, '')),
      icon: archive.get(bestIcon(manifest.icons, ICON_SIZE)?.replace(/^\//, '') ?? ''),
    }
  },

  write(folder: string): void {
    writeFiles(folder, archive)
  },
}

export type PackageTasks = typeof tasks

/** Pieces of the package come first, then one task after the other. */
export type ToPackageWorker = Uint8Array | { task: keyof PackageTasks; args: string[] }
export type FromPackageWorker = { result: unknown } | { error: string }

const answer = (message: FromPackageWorker) => parentPort!.postMessage(message)

parentPort!.on('message', async (message: ToPackageWorker) => {
  if (message instanceof Uint8Array) {
    pieces.push(message)
    return
  }
  const run = tasks[message.task] as (...args: string[]) => unknown
  try {
    answer({ result: await run(...message.args) })
  } catch (error) {
    answer({ error: (error as Error).message })
  }
})
