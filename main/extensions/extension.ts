import { EventEmitter } from 'node:events'
import { readFileSync } from 'node:fs'
import type { EngineExtension } from '../../platform/extensions/engine.ts'
import type { Line } from '../../platform/extensions/line.ts'
import { type Manifest, textsOf } from '../../platform/extensions/manifest.ts'
import { baseOf } from '../../platform/extensions/shared/wire.ts'
import { fileInside } from '../../platform/files.ts'
import { withinLimit } from '../../platform/timeLimit.ts'
import { backgroundTypeOf } from './manifest.ts'

const WAKE_LIMIT = 10_000

/** A refusal of the extension API. Only its message reaches the extension. */
export class CrxError extends Error {}

/**
 * An extension from its load to its unload. What the APIs know of it hangs on this object, and so ends with it: a
 * reload makes a new one.
 */
export class Extension extends EventEmitter<{ started: []; unloaded: [] }> {
  readonly id: string
  readonly path: string
  /** With its name and description in the user's language. */
  readonly manifest: Manifest
  /** "chrome-extension://ID/" */
  readonly url: string
  /** To its worker or background page, and to its other pages. Those to content scripts belong to their documents. */
  readonly lines = new Set<Line>()
  /** What any of them has listened to. It outlives a worker that stops, so that an event can start it again. */
  readonly listening = new Set<string>()
  /** What the user has granted in this run. */
  readonly granted = { permissions: new Set<string>(), origins: new Set<string>() }
  readonly activeTabs = new Set<number>()
  /** False from the user's "no" to a question until they turn to the extension again. */
  mayAskUser = true
  /** Settles when the engine holds it, with all that was kept put back. Fails when it is unloaded before. */
  readonly held: Promise<EngineExtension>
  readonly hold: (held: EngineExtension) => void
  isHeld = false
  #waking: Promise<Line | undefined> | undefined

  constructor(id: string, path: string, manifest: Manifest) {
    super()
    this.setMaxListeners(0)
    this.id = id
    this.path = path
    this.manifest = manifest
    this.url = baseOf(id)
    let resolve!: (held: EngineExtension) => void
    this.held = new Promise((resolveHeld, reject) => {
      resolve = resolveHeld
      this.once('unloaded', () => reject(new CrxError('The extension is not loaded.')))
    })
    this.held.catch(() => {})
    this.hold = held => {
      this.isHeld = true
      resolve(held)
    }
  }

  get name(): string {
    return String(this.manifest.name ?? this.id)
  }

  get isOld(): boolean {
    return this.manifest.manifest_version === 2
  }

  get hasWorker(): boolean {
    return backgroundTypeOf(this.manifest) === 'service_worker'
  }

  get perms(): string[] {
    return [...new Set([...textsOf(this.manifest.permissions), ...this.granted.permissions])]
  }

  get origins(): string[] {
    const { host_permissions, permissions } = this.manifest
    const ofOld = this.isOld ? textsOf(permissions).filter(isOrigin) : []
    return [...new Set([...textsOf(host_permissions), ...ofOld, ...this.granted.origins])]
  }

  /** Its worker or background page, once that has run its script. */
  get background(): Line | undefined {
    return [...this.lines].find(
      ({ kind, hasStarted }) => (kind === 'worker' || kind === 'background') && hasStarted,
    )
  }

  /** Whether somebody waits for its background: what comes later must not overtake them. */
  get isWaking(): boolean {
    return this.#waking !== undefined
  }

  /** Waits for its background, and starts a worker that has stopped. Nothing when none comes. */
  wake(): Promise<Line | undefined> {
    if (this.#waking) return this.#waking
    if (this.background || !backgroundTypeOf(this.manifest)) return Promise.resolve(this.background)
    const started = new Promise<void>(resolve => this.once('started', resolve).once('unloaded', resolve))
    if (this.hasWorker)
      this.held.then(held => (this.background ? undefined : held.startWorker())).catch(() => {})
    this.#waking = withinLimit(started, WAKE_LIMIT).then(() => {
      this.#waking = undefined
      return this.background
    })
    return this.#waking
  }

  /**
   * Before its pages are shown: what they send to a background page that is still loading would be refused for good. For a
   * worker the engine itself waits.
   */
  async hearsPages(): Promise<void> {
    if (!this.hasWorker) await this.wake()
  }

  /** Calls the engine's own API, such as "storage.local.get", with the extension's rights. */
  async callEngine(path: string, ...args: unknown[]): Promise<unknown> {
    return (await this.held).hostPage.call(path, ...args)
  }

  fileOf(path: unknown): string {
    const file = fileInside(this.path, String(path ?? '').replace(/^\/+/, ''))
    if (!file) throw new CrxError('The file is outside the extension.')
    return file
  }

  readFile(path: unknown): string {
    return readFileSync(this.fileOf(path), 'utf8').replace(/^\uFEFF/, '')
  }

  /** The address of one of its pages. A path must not lead anywhere else: the page is shown inside our windows. */
  addressOf(path: string): string {
    const url = URL.canParse(path, this.url) ? new URL(path, this.url).href : ''
    if (!url.startsWith(this.url)) throw new CrxError(`"${path}" is not a page of the extension.`)
    return url
  }
}

export const isOrigin = (entry: string): boolean => entry === '<all_urls>' || entry.includes('://')

/** Those that are loaded or about to be, by id. */
export const extensions = new Map<string, Extension>()

export const loadedExtension = (id: unknown): Extension | undefined => {
  const ext = extensions.get(id as string)
  return ext?.isHeld ? ext : undefined
}

/** A value for each extension, made at its first use and gone with its unload. */
export function perExtension<Value>(make: (ext: Extension) => Value): (ext: Extension) => Value {
  const values = new WeakMap<Extension, Value>()
  return ext => {
    if (!values.has(ext)) values.set(ext, make(ext))
    return values.get(ext)!
  }
}
