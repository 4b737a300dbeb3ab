import { monitorEventLoopDelay } from 'node:perf_hooks'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { FiltersEngine } from '@ghostery/adblocker'
import { matches } from '../ext/blocklistEngine/matches.ts'
import { parse } from '../ext/blocklistEngine/parse.ts'
import { EASYLIST } from '../ext/filterLists/names.ts'
import { readLists } from '../main/filtering/readLists.ts'
import {
  asOtherEngineAsks,
  type ListedRequest,
  readEasylist,
  requestsFrom,
} from '../test/support/listedRequests.ts'
import { median, report } from './support/figures.ts'

const RUNS = 5

setFlagsFromString('--expose-gc')
const collectGarbage = runInNewContext('gc') as () => void

const list = readEasylist()
const requests = requestsFrom(list)

type Judge = (request: ListedRequest) => boolean

function usedMemory(): number {
  // Buffers go only in the second round.
  collectGarbage()
  collectGarbage()
  const { heapUsed, arrayBuffers } = process.memoryUsage()
  return heapUsed + arrayBuffers
}

function timeOf(work: () => unknown): number {
  const times = Array.from({ length: RUNS }, () => {
    const started = performance.now()
    work()
    return performance.now() - started
  })
  return median(times)
}

function measure(name: string, load: () => Judge) {
  const loading = timeOf(load)
  const before = usedMemory()
  const judge = load()
  const memory = (usedMemory() - before) / 2 ** 20
  const request = (timeOf(() => requests.filter(judge)) * 1000) / requests.length
  console.log(
    `${name}: ${loading.toFixed(0)} ms to load, ${request.toFixed(1)} µs a request, ${memory.toFixed(1)} MB`,
  )
  return { loading, request, memory }
}

const pauses = monitorEventLoopDelay({ resolution: 1 })
collectGarbage()
pauses.enable()
await readLists(new URL('../dist/filteringWorker.js', import.meta.url), [`ext/filterLists/${EASYLIST}`])
await new Promise(resolve => setTimeout(resolve, 10))
pauses.disable()

const ours = measure('Corvella', () => {
  const store = parse(list)
  return ({ url, pageHost, type }) => matches(store, url, { domain: pageHost, elementType: type })
})
const other = measure('Ghostery', () => {
  const engine = FiltersEngine.parse(list, { loadCosmeticFilters: false })
  return request => engine.match(asOtherEngineAsks(request)).match
})

report('time to load against Ghostery', ours.loading / other.loading, 2, ' times')
report('time for a request against Ghostery', ours.request / other.request, 2, ' times')
report('memory against Ghostery', ours.memory / other.memory, 2, ' times')
report('longest pause of the main process while the lists load', pauses.max / 1e6, 20, ' ms')
