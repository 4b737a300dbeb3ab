import { swallow } from '../debug.ts'
import { fromEngineAddress, namesReservedHost } from '../internalPages.ts'
import { isLocalAddress } from '../localFiles.ts'
import { CHECKED, type FromWorld, type MediaType, type PageAsk, type ToWorld } from '../pageWorld/wire.ts'
import type { PageContext } from './context.ts'
import type { FrameDocument } from './frames.ts'
import { callWindow } from './guest.ts'
import type { LivePage } from './livePage.ts'
import type { PageView } from './pageView.ts'
import { DEVICES, MEDIA_TYPES } from './permissionOverrides.ts'
import type { PermissionRequest } from './questions.ts'

/** The engine's words for permissions, where ours differ. */
const NAMES: Record<string, string> = {
  clipboardReadWrite: 'clipboard-read',
  clipboardSanitizedWrite: 'clipboard-sanitized-write',
}

/** What every browser grants to a click without asking. */
const GRANTED_UNASKED = new Set(['fullscreen', 'clipboard-sanitized-write'])

const originOf = (url: string): string => (URL.canParse(url) ? new URL(url).origin : url)

/** The browser's own pages must not pass for a web site. A local file gets no name, for it would be that of them all. */
function ownName(origin: string): string {
  if (isLocalAddress(`${origin}/`)) return 'null'
  return namesReservedHost(origin) ? fromEngineAddress(`${origin}/`) : origin
}

/** Brings what a page wants to use to the program: the engine's questions, and those that it never puts. */
export class PagePermissions {
  readonly #context: PageContext
  readonly #page: PageView
  readonly #live: LivePage
  /** What the page's own world asks for, by its numbers. */
  readonly #asked = new Map<unknown, AbortController>()
  #hasLockedPointer = false
  #stopFollowingLocation: (() => void) | undefined
  #isLocationWithheld = false

  constructor(context: PageContext, page: PageView, live: LivePage) {
    this.#context = context
    this.#page = page
    this.#live = live
    live.frames.on('message', (received, document) => {
      if (received.type !== 'pageWorld' || !document.isMainFrame) return
      this.#receive(received.message, received.hasGesture, document).catch(swallow)
    })
    live.frames.on('committed', ({ isMainFrame }) => {
      if (!isMainFrame) return
      if (this.#hasLockedPointer) live.guest.command('unlockPointer')
      this.#stopFollowingLocation?.()
      this.#withholdLocation(false)
    })
    live.guest.session.onEnd(() => this.#stopFollowingLocation?.())
  }

  /** Answers a question of the guest's element; `url` is that of the frame that asks. */
  async answer(question: number, engineName: string, url: string): Promise<void> {
    const reply = (isAllowed: boolean) =>
      callWindow(this.#live.guest.window, 'answerPermission', question, isAllowed)
    if (engineName === 'download') {
      return reply(await this.#context.questions.ask('download', false, this.#page, url))
    }
    // The engine would refuse it after all; the page's world asks in its place.
    if (engineName === 'pointerLock') return reply(false)
    // From behind another tab it would cover that one and take its keyboard.
    if (engineName === 'fullscreen' && !this.#page.window) return reply(false)
    const origin = originOf(url)
    if (engineName !== 'media') {
      const isAllowed = await this.#request(NAMES[engineName] ?? engineName, origin)
      if (isAllowed && engineName === 'geolocation') this.#followLocation(origin)
      return reply(isAllowed)
    }

    const asked = await this.#reportedMediaTypes()
    if (!(await this.#request('media', origin, undefined, asked))) return reply(false)
    // What the page may have anyway stays, or it could no longer list those devices.
    const checks = await Promise.all(MEDIA_TYPES.map(type => this.#check(DEVICES[type])))
    const allowed = MEDIA_TYPES.filter((type, index) => asked.includes(type) || checks[index] === 'granted')
    await this.#context.permissionOverrides.allowDevices(allowed, () => reply(true)).catch(() => reply(false))
  }

  tellPageWorld(message: ToWorld, document = this.#live.frames.main): void {
    if (document) this.#live.frames.send(document, { type: 'pageWorld', message })
  }

  /** The engine does not ask again while a document watches the position, so a withdrawal would not reach it. */
  #followLocation(origin: string): void {
    this.#stopFollowingLocation?.()
    this.#stopFollowingLocation = this.#context.permissionOverrides.followLocation((site, isAllowed) => {
      if (site === origin) this.#withholdLocation(!isAllowed)
    })
  }

  #withholdLocation(isWithheld: boolean): void {
    if (isWithheld === this.#isLocationWithheld) return
    this.#isLocationWithheld = isWithheld
    if (isWithheld) this.#refuseLocation()
    else this.#live.guest.session.tell('Emulation.clearGeolocationOverride')
  }

  /** An override without a place makes the position unavailable to all who wait for it now, and to no later request. */
  #refuseLocation(): void {
    this.#live.guest.session.tell('Emulation.setGeolocationOverride', {})
  }

  /** A request that was not reported may be for anything. */
  async #reportedMediaTypes(): Promise<MediaType[]> {
    const { frames } = this.#live
    const reported = frames.main && (await frames.ask(frames.main, { type: 'mediaTypes' }).catch(swallow))
    return MEDIA_TYPES.filter(type => !Array.isArray(reported) || reported.includes(type))
  }

  async #request(
    permission: string,
    origin: string,
    waiting = new AbortController(),
    mediaTypes?: MediaType[],
  ): Promise<boolean> {
    const request: PermissionRequest = {
      permission,
      details: {
        requestingUrl: ownName(origin),
        // The engine names only the origin, and a frame of the page's own origin is as good as the page.
        isMainFrame: origin === this.#live.frames.main?.origin,
        mediaTypes,
      },
      signal: waiting.signal,
    }
    const { questions } = this.#context
    const isAllowed = await questions.ask('permission', GRANTED_UNASKED.has(permission), this.#page, request)
    waiting.abort()
    return isAllowed
  }

  async #check(name: unknown): Promise<PermissionState> {
    const known = CHECKED.find(each => each === name)
    const origin = this.#live.frames.main?.origin
    if (!known || !origin) return 'denied'
    return this.#context.questions.ask('permissionCheck', 'denied', this.#page, known, ownName(origin))
  }

  async #receive(message: FromWorld, hasGesture: boolean, document: FrameDocument): Promise<void> {
    if (message.type === 'location' && this.#isLocationWithheld) this.#refuseLocation()
    if (message.type === 'unlockPointer') await this.#live.guest.command('unlockPointer')
    if (message.type === 'withdraw') this.#asked.get(message.id)?.abort()
    if (message.type !== 'ask') return
    const waiting = new AbortController()
    this.#asked.set(message.id, waiting)
    const value = await this.#answerAsk(message.ask, hasGesture, document, waiting).catch(swallow)
    this.#asked.delete(message.id)
    this.tellPageWorld({ type: 'answer', id: message.id, value }, document)
  }

  async #answerAsk(
    ask: PageAsk,
    hasGesture: boolean,
    document: FrameDocument,
    waiting: AbortController,
  ): Promise<unknown> {
    switch (ask.kind) {
      case 'check':
        return this.#check(ask.name)
      case 'notifications':
        return this.#request('notifications', document.origin, waiting)
      case 'pointerLock': {
        if (!hasGesture || !this.#page.window) return false
        if (!(await this.#request('pointerLock', document.origin, waiting))) return false
        const { guest, frames } = this.#live
        if (frames.main !== document) return false
        this.#hasLockedPointer = true
        return callWindow(guest.window, 'lockPointer', guest.id)
      }
    }
  }
}
