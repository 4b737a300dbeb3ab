import { isInternalAddress } from '../internalPages.ts'
import type { Session } from '../protocol/session.ts'
import type { PageRequest } from '../requests.ts'

/**
 * Leads the load of a history entry on to another address, which then takes the entry's place. It holds for the next load
 * alone, and not for one that adds an entry.
 */
export class Detour {
  readonly #session: Session
  #next: string | undefined
  #present: string | undefined
  /** The last request that was led on. */
  #ledOn = ''

  constructor(session: Session, targetId: string) {
    this.#session = session
    let loaderId = ''
    session.on('Page.frameStartedNavigating', ({ frameId, navigationType, ...begun }) => {
      if (frameId !== targetId || /sameDocument/i.test(navigationType)) return
      loaderId = begun.loaderId
      this.#present = navigationType === 'differentDocument' ? undefined : this.#next
      this.#next = undefined
    })
    // What the page asks for as a download is not announced as a load.
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.loaderId === loaderId) this.#present = undefined
    })
  }

  /** Comes before each load of an entry that the program asks for; without an address it ends where it should. */
  set(address: string | undefined): void {
    this.#next = address
    // The service worker of a site would show its own page without a request.
    const bypass = address !== undefined && isInternalAddress(address)
    this.#session.tell('Network.setBypassServiceWorker', { bypass })
  }

  /** Whether the load that it was set for has not begun yet. */
  get isAhead(): boolean {
    return this.#next !== undefined
  }

  /** Where the load that has begun last is to end. */
  get address(): string | undefined {
    return this.#present
  }

  /** Where to send a request, which reaches no server then. That of a load overtaken can come after the next has begun. */
  of({ id, url, method }: PageRequest): string | undefined {
    // A redirect is the same request, but for one that a service worker has let pass.
    if (this.#present === undefined || id === this.#ledOn) return undefined
    if (url === this.#present.split('#')[0] && method === 'GET') return undefined
    this.#ledOn = id
    this.#session.tell('Network.setBypassServiceWorker', { bypass: false })
    return this.#present
  }
}
