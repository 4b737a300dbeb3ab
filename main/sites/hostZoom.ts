import { hostOf, withoutFragment } from '../../ext/addresses.ts'
import { clamp } from '../../ext/clamp.ts'
import { isRecord } from '../../messages/define.ts'
import { isSameFactor, type ZoomState } from '../../messages/sites/zoom.ts'
import { TAB_PARTITION } from '../../messages/tabs/pages.ts'
import { withoutViewSource } from '../../platform/addresses.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import { openStore } from '../util/store.ts'

const SMALLEST = 0.25
const LARGEST = 5
const HOST_RE = /^[a-z\d.\-[\]:]{1,253}$/
const MAX_HOSTS = 5000

const round = (factor: number) => Math.round(factor * 100) / 100

const validFactor = (factor: unknown): factor is number =>
  typeof factor === 'number' && factor >= SMALLEST && factor <= LARGEST

function webHostOf(url: string): string {
  const address = withoutViewSource(url)
  return /^https?:/i.test(address) ? hostOf(address) : ''
}

function savedHostOf(address: string): string | null {
  const host = webHostOf(address)
  return HOST_RE.test(host) ? host : null
}

/** What a page shares its zoom by: its host, and without one its address. */
const placeOf = ({ url }: PageView) => webHostOf(url) || withoutFragment(url)

interface Stored {
  version: 1
  hosts: Record<string, number>
}

function read(stored: unknown): Stored | undefined {
  if (!isRecord(stored) || !isRecord(stored.hosts)) return undefined
  const hosts = Object.entries(stored.hosts)
    .slice(0, MAX_HOSTS)
    .flatMap(([host, factor]) =>
      HOST_RE.test(host) && validFactor(factor) && !isSameFactor(factor, 1) ? [[host, round(factor)]] : [],
    )
  return { version: 1, hosts: Object.fromEntries(hosts) }
}

export type HostZoom = ReturnType<typeof keepHostZoom>

/** The engine forgets the zoom of each host when it ends, and has only one for all of the browser's own pages. */
export function keepHostZoom(file: string, announce: (host: string) => void) {
  const store = openStore<Stored>({
    file,
    read,
    empty: () => ({ version: 1, hosts: {} }),
    onError: error => console.warn('[siteZoom] could not save', error.message),
  })
  const { hosts } = store.value
  /** Until then, no page has to be told. */
  let hasZoomed = false
  const followed = new Set<PageView>()
  /** The factors that are not stored, by partition and place. A private tab and the windows that it opens share one. */
  const unsaved = new Map<string, Map<string, number>>()

  const saved = (host: string | null) => (host && Object.hasOwn(hosts, host) ? hosts[host] : undefined)

  /** The pages that share their zoom with this one, wherever they show the same place. */
  const sessionOf = ({ partition }: PageView) => [...followed].filter(page => page.partition === partition)

  /** Gives a page the factor of the host that it shows now. */
  function apply(page: PageView): void {
    const host = savedHostOf(page.url)
    const factor = unsaved.get(page.partition)?.get(placeOf(page)) ?? saved(host) ?? 1
    const isNew = !isSameFactor(page.zoomFactor, factor)
    hasZoomed ||= isNew
    // The engine may still have an older one for the host.
    if (hasZoomed) page.zoomFactor = factor
    if (host && isNew) announce(host)
  }

  return {
    apply,

    /** Gives a page the factor of each host that it comes to. */
    follow(page: PageView): void {
      followed.add(page)
      page.on('did-navigate', () => apply(page))
      page.once('destroyed', () => {
        followed.delete(page)
        if (page.isPrivate && sessionOf(page).length === 0) unsaved.delete(page.partition)
      })
    },

    /** Takes a page's new factor for its host, and passes it on to the partition's other pages of that host. */
    remember(page: PageView): void {
      if (page.isDestroyed) return
      hasZoomed = true
      const host = savedHostOf(page.url)
      const place = placeOf(page)
      const factor = clamp(round(page.zoomFactor) || 1, SMALLEST, LARGEST)
      if (!host || page.partition !== TAB_PARTITION) {
        const factors = unsaved.get(page.partition) ?? new Map()
        unsaved.set(page.partition, factors.set(place, factor))
      } else if (factor !== (saved(host) ?? 1)) {
        if (factor === 1) delete hosts[host]
        else hosts[host] = factor
        store.save()
      }
      for (const other of sessionOf(page)) {
        if (other !== page && placeOf(other) === place) apply(other)
      }
      if (host) announce(host)
    },

    forgetAll(): void {
      for (const host of Object.keys(hosts)) delete hosts[host]
      store.save()
      unsaved.delete(TAB_PARTITION)
      for (const page of followed) apply(page)
    },

    describe(page: PageView): ZoomState {
      const host = savedHostOf(page.url)
      return {
        host,
        factor: round(page.zoomFactor),
        private: page.isPrivate,
        saved: saved(host) !== undefined,
      }
    },
  }
}
