import { EventEmitter } from 'node:events'
import { swallow } from '../debug.ts'
import type { Session } from '../protocol/session.ts'
import { WITHOUT_BODIES } from './connection.ts'
import { hearNetwork, type NetworkEvent } from './networkEvents.ts'
import type { RunningPage } from './runningPage.ts'
import { inViewTurn } from './viewTurns.ts'

export interface Device {
  /** In CSS pixels. */
  width: number
  height: number
  deviceScaleFactor: number
  /** With touch, and with the viewport that a page asks for. */
  mobile: boolean
  /** How much smaller the page is shown. Its bounds have to match. */
  scale: number
}

const TOUCH_POINTS = 5

/** Watches a page's requests and makes it take itself for a device. Both hold in every guest that the page gets. */
export class PageInspector extends EventEmitter<{ network: [NetworkEvent]; refused: [reason: string] }> {
  #session: Session | undefined
  #tellsRequests = false
  #device: Device | undefined

  get device(): Device | undefined {
    return this.#device
  }

  /** For the page itself, before a new guest's first load. */
  attend(page: RunningPage): void {
    this.#session = page.guest.session
    hearNetwork(page, event => this.emit('network', event))
    if (this.#tellsRequests) this.#switchRequests()
    if (this.#device) this.#applyDevice().catch(swallow)
  }

  /** No body of an answer is kept. Raises "refused" when the engine will not. */
  tellRequests(isOn: boolean): void {
    if (isOn === this.#tellsRequests) return
    this.#tellsRequests = isOn
    this.#switchRequests()
  }

  /** Without a device the page is itself again. */
  async emulate(device: Device | undefined): Promise<void> {
    if (!device && !this.#device) return
    this.#device = device
    await this.#applyDevice()
  }

  #switchRequests(): void {
    const session = this.#session
    if (!session?.isOpen) return
    if (!this.#tellsRequests) session.tell('Network.disable')
    else {
      // A page that waits for its server answers only when its document is there.
      session
        .send('Network.enable', WITHOUT_BODIES, Number.POSITIVE_INFINITY)
        .catch((error: Error) => session.isOpen && this.emit('refused', error.message))
    }
  }

  async #applyDevice(): Promise<void> {
    const [session, device] = [this.#session, this.#device]
    if (!session?.isOpen) return
    await inViewTurn(session, () =>
      Promise.all([
        device
          ? session.send('Emulation.setDeviceMetricsOverride', device)
          : session.send('Emulation.clearDeviceMetricsOverride'),
        session.send(
          'Emulation.setTouchEmulationEnabled',
          device?.mobile ? { enabled: true, maxTouchPoints: TOUCH_POINTS } : { enabled: false },
        ),
      ]),
    )
  }
}
