import type { FromWorld, MediaType, ToWorld } from '../pageWorld/wire.ts'
import { receive, send } from './line.ts'
import { readingPlace } from './readingPlace.ts'

/** The main process keeps them for each page. */
const MAX_STATE_LENGTH = 100_000

let tell = (_message: ToWorld) => {}

/** Has the page's own world tell what it has noted in the present entry of the history. It does so before this returns. */
export const tellState = (): void => tell({ type: 'tellState' })

/** Carries messages between the page's own world and the main process. */
export function relayPageWorld(channel: string): void {
  /** The requests for devices that have not ended. The engine asks for one after the other, the oldest first. */
  const mediaRequests = new Map<number, MediaType[]>()

  addEventListener(`${channel}-out`, event => {
    const message: FromWorld = JSON.parse((event as CustomEvent<string>).detail)
    if (message.type === 'entryState') {
      const { key, json = '' } = message
      const state = json.length < MAX_STATE_LENGTH ? json : ''
      const { top = 0 } = document.body?.getBoundingClientRect() ?? {}
      const place: [number, number] = [scrollX * devicePixelRatio, -top * devicePixelRatio]
      send({ type: 'leavesEntry', key, url: location.href, state, place, reading: readingPlace() })
    } else if (message.type !== 'media') {
      // Read here, where the page can't pretend it.
      send({ type: 'pageWorld', message, hasGesture: navigator.userActivation.isActive })
    } else if (message.mediaTypes) mediaRequests.set(message.id, message.mediaTypes)
    else mediaRequests.delete(message.id)
  })
  receive('mediaTypes', () => mediaRequests.values().next().value)
  tell = message => {
    dispatchEvent(new CustomEvent(`${channel}-in`, { detail: JSON.stringify(message) }))
  }
  receive('pageWorld', ({ message }) => tell(message))
}
