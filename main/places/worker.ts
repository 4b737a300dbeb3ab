import { parentPort, workerData } from 'node:worker_threads'
import type { PlacesRequest } from '../../messages/places/places.ts'
import { messageOf } from '../util/errors.ts'
import { isInUse } from './database.ts'
import { createPlacesService, type PlacesService } from './placesService.ts'

export interface ToPlacesWorker {
  /** Absent to close the service. */
  request?: PlacesRequest
  id: number
}

export type FromPlacesWorker =
  | { type: 'answer'; id: number; answer?: unknown; error?: string }
  | { type: 'ready' | 'changed' | 'inUse' }
  | { type: 'damaged'; file: string }

const FIRST_CLEANUP = 20_000
const CLEANUP_INTERVAL = 60 * 60 * 1000

const port = parentPort!
const send = (message: FromPlacesWorker): void => port.postMessage(message)

function open(): PlacesService | undefined {
  try {
    return createPlacesService(workerData.file, {
      onChange: () => send({ type: 'changed' }),
      onDamage: file => send({ type: 'damaged', file }),
    })
  } catch (error) {
    if (!isInUse(error)) throw error
    send({ type: 'inUse' })
    return undefined
  }
}

function serve(service: PlacesService): void {
  const running = new Set<Promise<void>>()

  async function answer(id: number, request: PlacesRequest): Promise<void> {
    try {
      send({ type: 'answer', id, answer: await service.handleRequest(request) })
    } catch (error) {
      send({ type: 'answer', id, error: messageOf(error) })
    }
  }

  port.on('message', async ({ id, request }: ToPlacesWorker) => {
    if (request) {
      const answered = answer(id, request)
      running.add(answered)
      await answered
      running.delete(answered)
      return
    }
    await Promise.all(running)
    service.close()
    port.close()
  })
  // Not at once: the first searches after the start come first.
  setTimeout(service.cleanupHistoryDatabase, FIRST_CLEANUP).unref()
  setInterval(service.cleanupHistoryDatabase, CLEANUP_INTERVAL).unref()
  send({ type: 'ready' })
}

const service = open()
if (service) serve(service)
