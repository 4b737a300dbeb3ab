import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type BookmarkValue, normBookmark } from '../../main/places/syncedValues.ts'
import { SyncClient } from '../../main/sync/client.ts'
import { DAY, HISTORY_AGE, HOUR } from '../../main/sync/records.ts'
import { EMAIL, PASSPHRASE, type SimulatedComputer, signIn, startComputer } from './simulatedComputer.ts'
import { disasters, type Place } from './syncDisasters.ts'
import { faults } from './syncFaults.ts'
import {
  createSyncServer,
  type Intervention,
  type KeyRecord,
  MAILBOX_PASSWORD,
  type SyncRequest,
} from './syncServer.ts'

/** Chance that comes out the same for the same seed. */
function createChance(seed: number) {
  let state = seed
  function next(): number {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }
  return {
    happens: (probability: number) => next() < probability,
    below: (limit: number) => Math.floor(next() * limit),
    pick: <Item>(items: readonly Item[]): Item => items[Math.floor(next() * items.length)]!,
  }
}

export interface Account {
  syncKey: Buffer
  keys: KeyRecord
}

/** An account with a passphrase. To make one takes long, so that all simulations share it. */
export async function createAccount(): Promise<Account> {
  const server = createSyncServer()
  const clock = { now: Date.now, after: () => () => {} }
  const client = new SyncClient({ serverUrl: 'https://sync.example', clock, fetch: server.fetch })
  await client.login(EMAIL, MAILBOX_PASSWORD, 'First')
  await client.setupKeys(PASSPHRASE)
  return { syncKey: client.syncKey!, keys: server.accounts.get(EMAIL)!.keys! }
}

const PAGES = ['a', 'b', 'c', 'd', 'e', 'f'].map(name => `https://${name}.example/`)
const EXTENSIONS = ['a', 'b'].map(letter => letter.repeat(32))
const SETTINGS = ['customUserAgent', 'pdfDayTheme']

/** What a user sees on a computer, as texts by name. */
function shown(computer: SimulatedComputer): Map<string, string> {
  const facts = new Map<string, string>()
  const oldest = computer.now() - HISTORY_AGE + 2 * HOUR
  for (const place of computer.places('getAllPlaces', {})) {
    const { url, isBookmarked, visitCount, lastVisit } = place
    if (isBookmarked) facts.set(`bookmark ${url}`, JSON.stringify(normBookmark(place)))
    if (visitCount > 0 && lastVisit > oldest) facts.set(`visit ${url}`, String(lastVisit))
  }
  for (const key of SETTINGS) {
    if (computer.settings.has(key)) facts.set(`setting ${key}`, String(computer.settings.get(key)))
  }
  facts.set('look', computer.look.name)
  return facts
}

/** In memory, where there is such a folder: no life waits for the disk. */
const base = existsSync('/dev/shm') ? '/dev/shm' : tmpdir()

/** Several computers of one user, whose life chance decides. Gives what is wrong in the end. */
export async function simulate(
  seed: number,
  account: Account,
): Promise<{ problems: string[]; log: string[] }> {
  const chance = createChance(seed)
  /** Without these, nothing may be lost at all. */
  const isRough = seed % 2 === 1
  const folder = mkdtempSync(join(base, 'sync-world-'))
  const log: string[] = []
  let now = Date.UTC(2026, 0, 1)
  let labels = 0
  const server = createSyncServer({ now: () => now })

  const written = new Set<string>()
  /** Values that a user has replaced or deleted after seeing them. */
  const outdated = new Set<string>()
  const deleted = new Set<string>()
  /** Extensions, each with its computer. */
  const removed = new Set<string>()
  /** With clocks that are off, no visit is surely the latest. */
  let areClocksRight = true
  const problems: string[] = []

  const computers: SimulatedComputer[] = []
  const busy = new Set<SimulatedComputer>()
  const byToken = (request: SyncRequest): string => {
    const token = request.headers.get('authorization')?.replace('Bearer ', '') ?? ''
    return server.accounts.get(EMAIL)?.devices.get(token)?.name ?? ''
  }
  /** Runs that stand still after some of their requests, until the run has ended that they overlap. */
  const holds = new Map<string, { requests: number; reach(): void; released: Promise<void> }>()
  const endings = new Map<string, (() => Promise<void>)[]>()

  function note(text: string): void {
    log.push(`${new Date(now).toISOString().slice(5, 19)} ${text}`)
  }

  /** Lets a user do something, and remembers what that has made, replaced and deleted. */
  function act(computer: SimulatedComputer, text: string, work: () => void): void {
    const before = shown(computer)
    work()
    const after = shown(computer)
    note(`${computer.name} ${text}`)
    for (const [name, value] of after) {
      if (before.get(name) === value) continue
      written.add(`${name} ${value}`)
      const old = before.get(name)
      if (!name.startsWith('visit')) {
        if (old !== undefined) outdated.add(`${name} ${old}`)
        continue
      }
      // Whoever visits a page brings it back for all, with the latest visit that a computer still knows.
      for (const each of outdated) if (each.startsWith(`${name} `)) outdated.delete(each)
      if (Number(old) < Number(value)) outdated.add(`${name} ${old}`)
    }
    for (const [name, value] of before) {
      if (after.has(name)) continue
      deleted.add(name)
      // A visit that this computer has not heard of brings the page back, with the latest one of all.
      const isVisitedElsewhere = computers.some(other => {
        const visit = shown(other).get(name)
        return visit !== undefined && visit !== value && !outdated.has(`${name} ${visit}`)
      })
      if (!name.startsWith('visit') || !isVisitedElsewhere) outdated.add(`${name} ${value}`)
    }
  }

  function edit(computer = chance.pick(computers.filter(({ isDead }) => !isDead))): void {
    const url = chance.pick(PAGES)
    const label = `v${++labels}`
    const pageData = { url, title: label }
    const kind = chance.below(10)
    if (kind < 3) {
      const tags = chance.happens(0.5) ? [`t${labels}`] : []
      act(computer, `bookmarks ${url} as ${label}`, () =>
        computer.places('updatePlace', { pageData: { ...pageData, isBookmarked: true, tags } }),
      )
    } else if (kind < 4) {
      act(computer, `unbookmarks ${url}`, () =>
        computer.places('updatePlace', { pageData: { url, isBookmarked: false, tags: [] } }),
      )
    } else if (kind < 7) {
      act(computer, `visits ${url} (${label})`, () =>
        computer.places('updatePlace', { pageData, flags: { isNewVisit: true } }),
      )
    } else if (kind < 8) {
      // By a wrong clock it can be too old to be shown, and is there to be deleted.
      if (computer.places('getPlace', { pageData: { url } })) deleted.add(`visit ${url}`)
      act(computer, `deletes ${url}`, () => computer.places('deleteHistory', { pageData }))
    } else if (kind < 9) {
      const key = chance.pick(SETTINGS)
      act(computer, `sets ${key} to ${label}`, () => computer.settings.set(key, label))
    } else if (chance.happens(0.3)) {
      const id = chance.pick(EXTENSIONS)
      const isInstalled = computer.extensions.has(id)
      note(`${computer.name} ${isInstalled ? 'removes' : 'installs'} ${id.slice(0, 3)}`)
      if (isInstalled) removed.add(`${computer.name} ${id}`)
      if (isInstalled) computer.extensions.delete(id)
      else computer.extensions.add(id)
    } else if (chance.happens(0.4)) {
      computer.tabs = [`${url}#${label}`]
    } else {
      act(computer, `is called ${label}`, () => {
        computer.look = { ...computer.look, name: label }
      })
    }
  }

  /** One run, or what else speaks with the server, with all that happens meanwhile. */
  async function run(computer: SimulatedComputer, work = computer.sync): Promise<void> {
    busy.add(computer)
    note(`${computer.name} begins to sync`)
    const error = await work()
    note(`${computer.name} ${computer.isDead ? 'has died' : (error ?? 'has synced')}`)
    const ends = endings.get(computer.name) ?? []
    endings.delete(computer.name)
    busy.delete(computer)
    holds.delete(computer.name)
    for (const end of ends) await end()
  }

  /** Begins a run that goes on only when another one has ended. */
  async function overlap(first: string, second: SimulatedComputer): Promise<void> {
    let release = () => {}
    const released = new Promise<void>(resolve => {
      release = resolve
    })
    const reached = new Promise<void>(reach => {
      holds.set(second.name, { requests: 1 + chance.below(8), reach, released })
    })
    const ended = run(second)
    await Promise.race([ended, reached])
    const end = () => {
      release()
      return ended
    }
    endings.set(first, [...(endings.get(first) ?? []), end])
  }

  async function meanwhile(name: string): Promise<void> {
    now += chance.below(3000)
    const idle = computers.filter(each => !busy.has(each) && !each.isDead)
    const kind = idle.length === 0 ? 0 : chance.below(4)
    if (kind < 2) edit()
    // Whoever signs in has no name yet, so that nothing could wait for the end of it.
    else if (kind === 2 || !name) await run(chance.pick(idle))
    else await overlap(name, chance.pick(idle))
  }

  const interfere: Intervention = async (request, answer) => {
    const name = byToken(request)
    if (chance.happens(0.1)) await meanwhile(name)
    if (isRough && chance.happens(0.03)) {
      const fault = chance.pick([faults.noConnection, faults.lostAnswer, faults.status(500), faults.html()])
      note(`${name} gets no good answer`)
      return fault(request, answer)
    }
    const reply = answer()
    if (chance.happens(0.1)) await meanwhile(name)
    const hold = holds.get(name)
    if (hold && --hold.requests === 0) {
      hold.reach()
      await hold.released
    }
    return reply
  }

  /** Rough lives have odd seeds, and each disaster gets the next one. */
  const disaster = disasters[(seed >> 1) % disasters.length]!

  const send: Place['send'] = async (collection, records) => {
    note(`Another program sends ${collection} ${JSON.stringify(records)}`)
    server.intervene = undefined
    const program = await signIn({ name: 'Another program', time: () => now, server })
    program.useStoredKey(account.syncKey, 1, 1)
    await program.push(collection, records)
    server.intervene = interfere
  }

  async function strike(computer: SimulatedComputer): Promise<void> {
    async function undisturbed(intervention?: Intervention): Promise<void> {
      server.intervene = intervention
      await run(computer)
      server.intervene = interfere
    }
    if (disaster.needsSync) for (let count = 0; count < 2; count++) await undisturbed()
    if (computer.isDead) return
    note(`${computer.name} ${disaster.name}`)
    async function happen(): Promise<string | undefined> {
      const pass = (time: number) => {
        now += time
      }
      const place = { server, below: chance.below, pass, runWith: undisturbed, send }
      const error = await disaster.strike(computer, place)
      return typeof error === 'string' ? error : undefined
    }
    // The others go on, also while the computer changes the key of all.
    await (disaster.isBusy ? run(computer, happen) : happen())
  }

  async function step(): Promise<void> {
    const computer = chance.pick(computers)
    now += chance.below(10 * 60_000)
    if (computer.isDead) return computer.restart()
    const kind = chance.below(20)
    if (kind < 9) edit(computer)
    else if (kind < 17) await run(computer)
    else if (kind < 18) now += chance.below(2 * DAY)
    else if (kind < 19 && seed % 4 > 1) {
      areClocksRight = false
      computer.skew = chance.pick([0, 0, -5 * 60_000, 5 * 60_000, -3 * HOUR, 2 * DAY])
      note(`${computer.name} has its clock off by ${computer.skew / 60_000} min`)
    } else if (isRough) computer.crashAt(chance.below(12), chance.happens(0.5))
  }

  async function settle(): Promise<void> {
    server.intervene = undefined
    note('the faults end')
    for (const computer of computers) {
      computer.skew = 0
      await computer.restart()
      // Tabs that have not changed for a month are no longer listed elsewhere.
      computer.tabs = [`https://${computer.name}.example/`]
    }
    // What a computer takes in its last run may lead to more in its next one.
    let quiet = 0
    for (let round = 1; quiet < 2; round++) {
      const before = server.requests.length
      const errors: string[] = []
      for (const computer of computers) {
        now += 60_000
        // Another one may have changed the key, or this one forgotten its account.
        const error = (await computer.sync()) && (await computer.signIn())
        if (error) errors.push(`${computer.name} still fails: ${error}`)
      }
      const sent = server.requests.slice(before).filter(({ method }) => method === 'POST')
      quiet = sent.length + errors.length === 0 ? quiet + 1 : 0
      if (round < 10) continue
      problems.push(...errors, `Still sends: ${sent.map(({ url }) => url.pathname).join(' ')}`)
      return
    }
  }

  async function judgeWhatIsShown(): Promise<void> {
    for (const computer of computers) {
      const tabs = await computer.tabsElsewhere()
      const offers = new Set(await computer.offers())
      const elsewhere = computers.filter(each => each !== computer)
      // One that has forgotten who it was is listed twice for a while.
      for (const other of elsewhere) {
        const isListed = tabs.includes([other.name, ...other.tabs].join(' '))
        if (!isListed) problems.push(`${computer.name} sees old tabs of ${other.name}: ${tabs}`)
      }
      const wanted = new Set(elsewhere.flatMap(each => [...each.extensions]))
      for (const id of EXTENSIONS) {
        const isWanted = wanted.has(id) && !computer.extensions.has(id)
        // A computer that dies as it syncs can leave something of which it knows nothing, and need not offer anew what
        // its user has removed.
        const isLeft = isRough && (!isWanted || removed.has(`${computer.name} ${id}`))
        if (offers.has(id) !== isWanted && !isLeft)
          problems.push(`${computer.name} has a wrong offer: ${isWanted}`)
      }
    }
  }

  /** A computer that joins adds its tags to the version that another one wrote. */
  function isWritten(name: string, value: string): boolean {
    if (!name.startsWith('bookmark')) return written.has(`${name} ${value}`)
    const { title, tags } = JSON.parse(value) as BookmarkValue
    return [...tags, ''].some((_tag, count) => {
      const version = { title, tags: tags.slice(0, count) }
      return written.has(`${name} ${JSON.stringify(version)}`)
    })
  }

  function judge(): void {
    const [first, ...others] = computers.map(shown)
    for (const other of others) {
      for (const name of new Set([...first!.keys(), ...other.keys()])) {
        const values = [first!.get(name), other.get(name)]
        if (values[0] !== values[1])
          problems.push(`Not the same everywhere: ${name} is ${values.join(' and ')}`)
      }
    }
    if (isRough && disaster.isForeign) return
    for (const [name, value] of first!) {
      if (!isWritten(name, value)) problems.push(`Nobody wrote ${name} ${value}`)
      const isSure = !isRough && (areClocksRight || !name.startsWith('visit'))
      if (isSure && outdated.has(`${name} ${value}`)) problems.push(`Came back: ${name} ${value}`)
    }
    for (const text of written) {
      const [kind, key, value] = text.split(' ')
      if (kind === 'visit' && Number(value) < now - HISTORY_AGE + 3 * HOUR) continue
      const name = kind === 'look' ? kind : `${kind} ${key}`
      if (!first!.has(name) && !deleted.has(name)) problems.push(`Lost: ${name}`)
    }
  }

  try {
    for (const name of ['A', 'B', 'C'].slice(0, 2 + chance.below(2))) {
      const own = join(folder, name)
      const { syncKey, keys } = account
      computers.push(await startComputer({ name, folder: own, time: () => now, server, syncKey }))
      server.accounts.get(EMAIL)!.keys = keys
    }
    for (const computer of computers) {
      written.add(`look ${computer.look.name}`)
      // The others begin to sync when they have something of their own.
      if (!isRough) await run(computer)
    }
    server.intervene = interfere
    for (let count = 1; count <= 40; count++) {
      await step()
      if (isRough && count % 12 === 0) await strike(chance.pick(computers))
    }
    await settle()
    judge()
    await judgeWhatIsShown()
  } finally {
    for (const computer of computers) computer.close()
    rmSync(folder, { recursive: true })
  }
  return { problems: [...new Set(problems)], log }
}
