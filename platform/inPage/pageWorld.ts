import type { EntryState, FromWorld, MediaType, ToWorld } from '../pageWorld/wire.ts'
import { receive, send } from './line.ts'

let tell = (_message: ToWorld) => {}
let states: Record<number, EntryState> = {}

export function historyStates(): Record<number, EntryState> {
  // The answer comes before this returns.
  tell({ type: 'tellStates' })
  return states
}

/** Carries messages between the page's own world and the main process. */
export function relayPageWorld(channel: string): void {
  /** The requests for devices that have not ended. The engine asks for one after the other, the oldest first. */
  const mediaRequests = new Map<number, MediaType[]>()

  addEventListener(`${channel}-out`, event => {
    const message: FromWorld = JSON.parse((event as CustomEvent<string>).detail)
    if (message.type === 'states') states = message.states
    else if (message.type !== 'media') {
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
