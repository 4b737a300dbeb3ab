import { setTimeout as sleep } from 'node:timers/promises'
import { swallow } from '../debug.ts'
import { APP_ORIGIN } from '../engine/app.ts'
import type { Engine } from '../engine/engine.ts'
import type { CheckedPermission, MediaType } from '../pageWorld/wire.ts'

export const DEVICES = { video: 'camera', audio: 'microphone' } as const
export const MEDIA_TYPES: readonly MediaType[] = ['video', 'audio']

/** What the engine holds for a site of which it was told nothing. It knows the others only by asking. */
const UNTOLD: Partial<Record<CheckedPermission, PermissionState>> = {
  notifications: 'prompt',
  camera: 'prompt',
  microphone: 'prompt',
  midi: 'denied',
  'clipboard-read': 'denied',
}

/** The engine reads the app's permissions within a few tasks after an answer, and does not say when it has. */
const ANSWER_SETTLES = 500
/** While the app lacks a device, no page can list it by name. */
const NARROWED_FOR = 5000

export interface PermissionOverrides {
  /**
   * Tells the engine what a site may use, for what it does not ask: synchronous checks, notifications and MIDI. Taking
   * a device away ends its running tracks. The engine applies this to all partitions; the page's world hides it from
   * private ones.
   */
  set(origin: string, name: CheckedPermission, state: PermissionState): void
  /** Lets a request for devices go ahead, such that it can get these and no other. */
  allowDevices(types: readonly MediaType[], allow: () => Promise<void>): Promise<void>
  /** Tells when a site's location is given or withdrawn, for which there is no override. Gives the way to stop. */
  followLocation(listener: LocationListener): () => void
}

type LocationListener = (origin: string, isAllowed: boolean) => void

export function overridePermissions(engine: Engine): PermissionOverrides {
  const wanted = new Map<string, Parameters<PermissionOverrides['set']>>()
  /** The engine offers no way to take one override back. */
  const overridden = new Set<string>()
  const locationListeners = new Set<LocationListener>()
  let appDevices = MEDIA_TYPES
  let lastAllowed = 0
  let queue: Promise<unknown> = Promise.resolve()
  let widening: NodeJS.Timeout | undefined

  function set(origin: string, name: CheckedPermission, setting: PermissionState): void {
    if (name === 'geolocation')
      for (const listener of locationListeners) listener(origin, setting === 'granted')
    const key = `${origin} ${name}`
    const before = wanted.get(key)?.[2] ?? UNTOLD[name]
    if (before === undefined || before === setting) return
    wanted.set(key, [origin, name, setting])
    // An answer to the engine's question holds for one partition only, so that is the better way while it still asks.
    if (name === 'clipboard-read' && setting === 'granted' && !overridden.has(key)) return
    overridden.add(key)
    const permissions = name === 'midi' ? [{ name }, { name, sysex: true }] : [{ name }]
    for (const permission of permissions) {
      engine.browser.tell('Browser.setPermission', { permission, setting, origin })
    }
  }

  /** A guest gets no device that the window's app lacks: the only limit that a hostile page can't get around. */
  async function giveApp(types: readonly MediaType[]): Promise<void> {
    if (String(types) === String(appDevices)) return
    await sleep(Math.max(0, lastAllowed + ANSWER_SETTLES - performance.now()))
    // Unknown, should one of the calls fail.
    appDevices = []
    await Promise.all(
      MEDIA_TYPES.map(type =>
        engine.browser.send('Browser.setPermission', {
          permission: { name: DEVICES[type] },
          setting: types.includes(type) ? 'granted' : 'denied',
          origin: APP_ORIGIN,
        }),
      ),
    )
    appDevices = types
  }

  function inTurn(work: () => Promise<void>): Promise<void> {
    const done = queue.then(work)
    queue = done.catch(swallow)
    return done
  }

  engine.on('restarted', () => {
    const all = [...wanted.values()]
    wanted.clear()
    overridden.clear()
    appDevices = MEDIA_TYPES
    for (const override of all) set(...override)
  })

  return {
    set,
    followLocation(listener) {
      locationListeners.add(listener)
      return () => locationListeners.delete(listener)
    },
    allowDevices: (types, allow) =>
      inTurn(async () => {
        clearTimeout(widening)
        widening = setTimeout(() => inTurn(() => giveApp(MEDIA_TYPES)), NARROWED_FOR).unref()
        await giveApp(types)
        await allow()
        lastAllowed = performance.now()
      }),
  }
}
