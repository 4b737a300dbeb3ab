import { fillInWords, searchEngines } from '../../ext/searchEngines/searchEngines.ts'
import { handle } from '../../platform/router.ts'
import { loadResource } from '../util/resources.ts'
import { readBangs, readInstantAnswer, readSuggestions } from './searchAnswers.ts'

const BANGS = 'https://ac.duckduckgo.com/ac/?t=zuli&q=%s'
const INSTANT_ANSWERS = 'https://api.duckduckgo.com/?t=zuli&skip_disambig=1&no_redirect=1&format=json&q=%s'

/** Whoever types does not wait longer. */
const LIMITS = { size: 512 * 1024, time: 2000 }
const MAX_CACHED = 200

/** The end-to-end tests put a server of their own in the place of every service. */
const testServer = process.env.CORVELLA_TEST_SERVICES

/** Answers by address, the oldest first. Typing goes back and forth over the same few texts. */
const cache = new Map<string, unknown>()

async function ask(service: string, words: string): Promise<unknown> {
  const { href, pathname, search } = new URL(fillInWords(service, words))
  if (cache.has(href)) return cache.get(href)

  const resource = await loadResource(testServer ? testServer + pathname + search : href, LIMITS)
  if (!resource) throw new Error('The search service did not answer')
  const answer: unknown = JSON.parse(resource.body.toString())
  cache.set(href, answer)
  if (cache.size > MAX_CACHED) cache.delete(cache.keys().next().value!)
  return answer
}

/** Asks outside services about typed texts. */
export function initialize(): void {
  handle('getSearchSuggestions', async ({ engine, text }) => {
    const service = searchEngines.find(({ name }) => name === engine)?.suggestionsURL
    return service ? readSuggestions(await ask(service, text)) : []
  })
  handle('getRemoteBangs', async text => readBangs(await ask(BANGS, text)))
  handle('getInstantAnswer', async text => readInstantAnswer(await ask(INSTANT_ANSWERS, text)))
}
