import { createHash } from 'node:crypto'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Json } from '../../messages/define.ts'
import { swallow } from '../debug.ts'
import type { Engine } from '../engine/engine.ts'
import { idFromKey } from '../extensions/ids.ts'
import { evaluate } from '../protocol/evaluate.ts'
import type { Session } from '../protocol/session.ts'

export interface OwnExtension {
  /** Where its files are written. */
  folder: string
  /** Decides its origin, and with it where its storage is found again. */
  name: string
  manifest: Record<string, Json>
  /** What its worker does by itself at each start. */
  worker?: string
  /** Defines the functions to be called, as globals of the worker. */
  script: string
  /** How long one call may take, in milliseconds, where the usual limit is too short. */
  callLimit?: number
  /** Sets up what the script needs of its session; awaited at each start, before the first call. */
  onStart?(session: Session): Promise<void>
}

export interface RunningScript {
  /** Calls a function that the script defines, and fails with what it throws. */
  call(name: string, ...args: Json[]): Promise<unknown>
}

const WORKER_FILE = 'worker.js'
const LOOK_EVERY = 10
/** A busy computer takes its time. */
const STARTS_WITHIN = 30_000

/** The engine makes an extension's id, and so its origin, from this key and nothing else. */
const keyOf = (name: string) => createHash('sha256').update(`corvella ${name}`).digest()

export const extensionId = (name: string): string => idFromKey(keyOf(name))

const ownIds = new Set<string>()

/** Another extension with such an id would take the place and the storage of one of ours. */
export const isOwnExtension = (id: string): boolean => ownIds.has(id)

/** It can be the one that has just crashed, or one that has neither its own document nor its rights yet. */
const isReady = (session: Session, url: string): Promise<boolean> =>
  evaluate(session, { expression: 'globalThis.chrome?.runtime && location.href' }).then(
    found => found === url,
    () => false,
  )

async function findSession(engine: Engine, url: string): Promise<Session> {
  for (const started = Date.now(); Date.now() - started < STARTS_WITHIN; await sleep(LOOK_EVERY)) {
    const { targetInfos } = await engine.browser.send('Target.getTargets', {
      filter: [{ type: 'service_worker' }],
    })
    const target = targetInfos.find(target => target.url === url)
    const session = target && (await engine.attach(target.targetId).catch(swallow))
    if (!session) continue
    if (await isReady(session, url)) return session
    engine.detach(session)
  }
  throw new Error(`${url} did not start`)
}

async function load(engine: Engine, extension: OwnExtension): Promise<Session> {
  const { folder, name, manifest, worker = '', script } = extension
  const whole = {
    manifest_version: 3,
    name: `Corvella ${name}`,
    version: '1.0',
    key: keyOf(name).toString('base64'),
    background: { service_worker: WORKER_FILE },
    ...manifest,
  }
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, 'manifest.json'), JSON.stringify(whole))
  writeFileSync(join(folder, WORKER_FILE), worker)
  const { id } = await engine.browser.send('Extensions.loadUnpacked', { path: folder })
  const session = await findSession(engine, `chrome-extension://${id}/${WORKER_FILE}`)
  await evaluate(session, { expression: script })
  await extension.onStart?.(session)
  return session
}

/**
 * Runs a script where an extension's rights are needed. It starts with the first call, and again
 * with the next one after a crash or a restart of the engine, which forgets such extensions.
 */
export function runInExtension(engine: Engine, extension: OwnExtension): RunningScript {
  let running: Promise<Session> | undefined
  ownIds.add(extensionId(extension.name))

  function start(): Promise<Session> {
    const started = load(engine, extension)
    const forget = () => {
      if (running === started) running = undefined
    }
    started.then(session => {
      session.onEnd(forget)
      session.on('Inspector.targetCrashed', forget)
    }, forget)
    return started
  }

  return {
    async call(name, ...args) {
      running ??= start()
      const expression = `${name}(...${JSON.stringify(args)})`
      return evaluate(await running, { expression }, extension.callLimit)
    },
  }
}
