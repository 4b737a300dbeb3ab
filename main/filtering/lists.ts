import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { FilterStore } from '../../ext/blocklistEngine/store.ts'
import { BUILT_IN_LISTS } from '../../ext/filterLists/names.ts'
import { readFiltering } from '../../ext/settings/filtering.ts'
import { settings } from '../settings/settings.ts'
import { builtFile, userDataPath } from '../util/program.ts'
import { keptOrPacked } from './keptLists.ts'
import { readLists } from './readLists.ts'

/** Absent until the lists are read for the first time. */
export let parsedFilterData: FilterStore | undefined

let latest: Promise<FilterStore> | undefined

async function initFilterList(): Promise<void> {
  const builtIn = BUILT_IN_LISTS.map(name => fileURLToPath(builtFile(`../ext/filterLists/${name}`)))
  const lists = [...builtIn, join(userDataPath, 'customFilters.txt')]
  const packer = builtFile('filteringWorker.js')
  const reading = keptOrPacked(join(userDataPath, 'filterLists.packed'), [...lists, packer], () =>
    readLists(packer, lists),
  )
  latest = reading
  const store = await reading
  if (latest === reading) parsedFilterData = store
}

/** Reads the lists whenever blocking comes on; at the start, while the engine is starting too. */
export function initialize(): void {
  let wasOn = false
  settings.listen('filtering', stored => {
    const isOn = readFiltering(stored).blockingLevel > 0
    if (isOn && !wasOn)
      initFilterList().catch(error => console.error('The filter lists could not be read:', error))
    wasOn = isOn
  })
}
