import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import type {
  PlacesAction,
  PlacesAnswer,
  PlacesFields,
  PlacesRequest,
  WindowPlacesActions,
} from '../../messages/places/places.ts'
import type { FromPlacesWorker, ToPlacesWorker } from './worker.ts'

export interface PlacesOptions {
  /** The program of the history service: `worker.ts` of this folder, or what the build made of it. */
  workerFile: string | URL
  /** Places changed on a window's or the import's behalf; at most once in two seconds. */
  onChange?(): void
  /** The database was damaged: it stands under this path now, and the history goes on with a new one. */
  onDamage?(aside: string): void
  /** Another program holds the profile's history, so there is none here. */
  onInUse?(): void
}

export interface Places {
  /** Asks the history service; fails when the service ends before it has answered. */
  request<Action extends PlacesAction>(
    action: Action,
    fields: PlacesFields<Action>,
  ): Promise<PlacesAnswer<Action>>
  /** Passes on a request as a window sent it. */
  forward(request: PlacesRequest<keyof WindowPlacesActions>): Promise<PlacesAnswer<keyof WindowPlacesActions>>
  /** Ends the service after everything asked so far. */
  close(): Promise<void>
}

interface Waiting {
  resolve(answer: unknown): void
  reject(error: Error): void
}

/** Starts the history service of a profile in a thread of its own, and again when it breaks down. */
export function startPlaces(userDataPath: string, options: PlacesOptions): Places {
  const { workerFile, onChange, onDamage, onInUse } = options
  const waiting = new Map<number, Waiting>()
  let lastId = 0
  let worker: Worker | undefined
  let isClosed = false

  function receive(message: FromPlacesWorker): void {
    if (message.type === 'changed') onChange?.()
    else if (message.type === 'damaged') onDamage?.(message.file)
    else if (message.type === 'inUse') {
      isClosed = true
      onInUse?.()
    } else if (message.type === 'answer') {
      const call = waiting.get(message.id)
      waiting.delete(message.id)
      if (message.error === undefined) call?.resolve(message.answer)
      else call?.reject(new Error(message.error))
    }
  }

  function start(): Worker {
    let wasReady = false
    const workerData = { file: join(userDataPath, 'browsingData2.sqlite') }
    const started = new Worker(workerFile, { workerData })
    started.on('message', (message: FromPlacesWorker) => {
      wasReady ||= message.type === 'ready'
      receive(message)
    })
    started.on('error', error => console.error('the history service broke down', error))
    started.on('exit', () => {
      // One that never got ready would only fail again: it is tried with the next request.
      worker = wasReady && !isClosed ? start() : undefined
      for (const { reject } of waiting.values()) reject(new Error('The history is not available.'))
      waiting.clear()
    })
    return started
  }

  function ask<Answer>(request: PlacesRequest): Promise<Answer> {
    return new Promise<unknown>((resolve, reject) => {
      if (isClosed) throw new Error('The history is closed.')
      const id = ++lastId
      waiting.set(id, { resolve, reject })
      worker ??= start()
      worker.postMessage({ id, request } satisfies ToPlacesWorker)
    }) as Promise<Answer>
  }

  worker = start()

  return {
    request: (action, fields) => ask({ action, ...fields } as PlacesRequest),
    forward: ask,
    close() {
      return new Promise(resolve => {
        isClosed = true
        if (!worker) return resolve()
        worker.once('exit', () => resolve())
        worker.postMessage({ id: 0 } satisfies ToPlacesWorker)
      })
    },
  }
}
