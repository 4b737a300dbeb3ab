import { EventEmitter } from 'node:events'
import { closeSync, existsSync, openSync } from 'node:fs'
import { access, constants, rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import type { DownloadState } from '../../messages/downloads.ts'
import { swallow } from '../debug.ts'
import { numberedName } from '../files.ts'
import { moveFile } from './moveFile.ts'

export type EndState = Exclude<DownloadState, 'progressing'>

/** The engine's half of a download. */
export interface Transfer {
  url: string
  /** As the site calls the file, made fit for a file name. */
  name: string
  /** Where the bytes wait. */
  file: string
  /** Settles when no more bytes will come: with nothing for a whole file, else with the reason as a sentence. */
  ended: Promise<string | undefined>
  /** Known some time after the end; empty when the server named none. */
  mime: Promise<string>
  stop(): void
}

const PLACE_FAULTS: Record<string, string> = {
  ENOSPC: 'The disk is full.',
  EDQUOT: 'The disk is full.',
  ENAMETOOLONG: 'Its name is too long.',
  EISDIR: 'A folder has its name.',
}

/** Each has a place that its file has yet to take. */
const underWay = new Set<Download>()

/** Whether a download will put its file there. */
export const isPromised = (path: string): boolean => [...underWay].some(({ savePath }) => savePath === path)

/** The path itself, or the first numbered one beside it that is free. */
function firstFree(path: string, isFree: (path: string) => boolean): string {
  for (let number = 1; ; number++) {
    const numbered = join(dirname(path), numberedName(basename(path), number))
    if (isFree(numbered)) return numbered
  }
}

/** The first that neither a file has nor a download will have. */
export const freePath = (path: string): string =>
  firstFree(path, each => !existsSync(each) && !isPromised(each))

/** Puts an empty file there, unless another program has been quicker. */
function claim(path: string): boolean {
  try {
    closeSync(openSync(path, 'wx'))
    return true
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') return false
    throw error
  }
}

/** Why a file could not take its place, as a sentence. */
export const explainFault = ({ code = '' }: NodeJS.ErrnoException, path: string): string =>
  PLACE_FAULTS[code] ?? `The folder ${dirname(path)} can't be written to.`

/**
 * A file on its way to this computer. The bytes flow while the user still looks for a place, so nothing is told
 * before `saveTo`, and "completed" means that the file is where it belongs.
 */
export class Download extends EventEmitter<{ updated: []; done: [state: EndState] }> {
  readonly url: string
  readonly name: string
  readonly mime: Promise<string>
  received = 0
  /** 0 when the server named no size. */
  total = 0
  savePath = ''
  /** Why the file can't arrive, as a sentence. */
  failure: string | undefined
  readonly #transfer: Transfer
  readonly #stopped = new AbortController()
  /** Where an empty file keeps the place, for the moment before the whole one takes it. */
  #claimed: string | undefined
  #moving: Promise<void> | undefined
  #end: Promise<void> | undefined

  constructor(transfer: Transfer) {
    super()
    this.#transfer = transfer
    this.url = transfer.url
    this.name = transfer.name
    this.mime = transfer.mime
    transfer.ended.then(failure => {
      this.failure ??= failure
    })
  }

  get isOver(): boolean {
    return this.#end !== undefined
  }

  setProgress(received: number, total: number): void {
    this.received = received
    this.total = total
    if (this.savePath && !this.isOver) this.emit('updated')
  }

  async saveTo(path: string): Promise<void> {
    if (this.isOver) return
    const mayReplace = existsSync(path) || isPromised(path)
    this.savePath = path
    underWay.add(this)
    this.emit('updated')
    try {
      // Nobody should wait for a large file to learn this.
      await access(dirname(path), constants.W_OK)
      const failure = await this.#transfer.ended
      if (failure || this.isOver) return this.fail(failure)
      const { signal } = this.#stopped
      const choosePath = () => (mayReplace ? path : this.#claimPlace())
      this.#moving = moveFile(this.#transfer.file, path, { signal, choosePath })
      await this.#moving
      await this.#finish('completed')
    } catch (error) {
      await this.fail(explainFault(error as NodeJS.ErrnoException, path))
    }
  }

  /** Nobody was asked about a file that has come there since, such as one that another profile has downloaded. */
  #claimPlace(): string {
    const wanted = this.savePath
    this.savePath = firstFree(wanted, each => (each === wanted || !isPromised(each)) && claim(each))
    this.#claimed = this.savePath
    return this.savePath
  }

  cancel(): Promise<void> {
    return this.#finish('cancelled')
  }

  fail(reason?: string): Promise<void> {
    this.failure ??= reason
    return this.#finish('interrupted')
  }

  #finish(wanted: EndState): Promise<void> {
    this.#end ??= this.#wrapUp(wanted)
    return this.#end
  }

  async #wrapUp(wanted: EndState): Promise<void> {
    const { file, stop, ended } = this.#transfer
    this.#stopped.abort()
    // A cancel can come too late for a file that is just taking its place.
    const isInPlace = await this.#moving?.then(() => true, swallow)
    underWay.delete(this)
    this.emit('done', isInPlace ? 'completed' : wanted)
    if (isInPlace) return
    stop()
    await ended
    const left = [file, `${file}.crdownload`, ...(this.#claimed ? [this.#claimed] : [])]
    await Promise.all(left.map(each => rm(each, { force: true }).catch(swallow)))
  }
}
