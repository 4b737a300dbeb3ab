import { engineOfSetting, type SearchEngine, searchEngines } from '../../ext/searchEngines/searchEngines.ts'
import { settings } from './settings/settings.ts'

interface ResultPage {
  engine: string
  host: string
  path: string
  queryParam: string
}

const resultPages: ResultPage[] = searchEngines.flatMap(({ name, searchURL, queryParam }) => {
  if (!queryParam) return []
  const { hostname, pathname } = new URL(searchURL)
  return { engine: name, host: hostname, path: pathname, queryParam }
})

let currentSearchEngine = engineOfSetting(undefined)
settings.listen('searchEngine', value => {
  currentSearchEngine = engineOfSetting(value)
})

/** The words that a results page of a known engine answers, or null for every other page. */
function getSearch(url: string): { engine: string; search: string } | null {
  if (!URL.canParse(url)) return null
  const { hostname, pathname, searchParams } = new URL(url)

  for (const { engine, host, path, queryParam } of resultPages) {
    const search = host === hostname && path === pathname && searchParams.get(queryParam)
    if (search) return { engine, search }
  }
  return null
}

export const searchEngine = {
  getCurrent: (): SearchEngine => currentSearchEngine,
  getSearch,
}
