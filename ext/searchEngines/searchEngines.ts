import { hostOf, withoutWww } from '../addresses.ts'

/** The search engines that the browser knows, for the windows, the main process and the Settings page. */

export interface SearchEngine {
  /** Also what the `searchEngine` setting stores. */
  readonly name: string
  /** The address of a results page, with "%s" where the words go. */
  readonly searchURL: string
  /** The address of a service that answers in the OpenSearch suggestions form, with "%s" where the words go. */
  readonly suggestionsURL?: string
  /** The query parameter that holds the words on a results page. */
  readonly queryParam?: string
  /** An address of the user's own instead of a row of the table. */
  readonly custom?: true
}

const duckDuckGo: SearchEngine = {
  name: 'DuckDuckGo',
  searchURL: 'https://duckduckgo.com/?q=%s&t=zuli',
  suggestionsURL: 'https://ac.duckduckgo.com/ac/?q=%s&type=list&t=zuli',
  queryParam: 'q',
}

/** In the order of the Settings page. */
export const searchEngines: readonly SearchEngine[] = [
  duckDuckGo,
  {
    name: 'Google',
    searchURL: 'https://www.google.com/search?q=%s',
    queryParam: 'q',
  },
  {
    name: 'Bing',
    searchURL: 'https://www.bing.com/search?q=%s',
    suggestionsURL: 'https://www.bing.com/osjson.aspx?query=%s',
    queryParam: 'q',
  },
  {
    name: 'Yahoo',
    searchURL: 'https://search.yahoo.com/yhs/search?p=%s',
    suggestionsURL: 'https://search.yahoo.com/sugg/os?command=%s&output=fxjson',
    queryParam: 'p',
  },
  {
    name: 'Baidu',
    searchURL: 'https://www.baidu.com/s?wd=%s',
    suggestionsURL: 'https://www.baidu.com/su?wd=%s&action=opensearch&ie=utf-8',
    queryParam: 'wd',
  },
  {
    name: 'StartPage',
    searchURL: 'https://www.startpage.com/do/search?q=%s',
    suggestionsURL: 'https://www.startpage.com/cgi-bin/csuggest?query=%s&format=json',
    queryParam: 'q',
  },
  {
    name: 'Ecosia',
    searchURL: 'https://www.ecosia.org/search?q=%s',
    suggestionsURL: 'https://ac.ecosia.org/autocomplete?q=%s&type=list',
    queryParam: 'q',
  },
  {
    name: 'Qwant',
    searchURL: 'https://www.qwant.com/?q=%s',
    suggestionsURL: 'https://api.qwant.com/api/suggest/?q=%s&client=opensearch',
    queryParam: 'q',
  },
  {
    name: 'Wikipedia',
    searchURL: 'https://en.wikipedia.org/w/index.php?search=%s',
    suggestionsURL: 'https://en.wikipedia.org/w/api.php?action=opensearch&search=%s',
    queryParam: 'search',
  },
  {
    name: 'Yandex',
    searchURL: 'https://yandex.com/search/?text=%s',
    suggestionsURL: 'https://suggest.yandex.com/suggest-ff.cgi?part=%s',
    queryParam: 'text',
  },
  {
    name: 'Brave',
    searchURL: 'https://search.brave.com/search?q=%s',
    suggestionsURL: 'https://search.brave.com/api/suggest?q=%s',
    queryParam: 'q',
  },
  {
    name: 'none',
    searchURL: 'http://%s',
  },
]

/** The engine that a value of the `searchEngine` setting stands for; the first of the table for an unknown one. */
export function engineOfSetting(value: unknown): SearchEngine {
  const { name, url } = (value ?? {}) as { name?: unknown; url?: unknown }
  if (name) return searchEngines.find(engine => engine.name === name) ?? duckDuckGo
  if (typeof url === 'string' && url !== '') return { name: nameOfCustom(url), searchURL: url, custom: true }
  return duckDuckGo
}

function nameOfCustom(url: string): string {
  return withoutWww(hostOf(url)) || 'custom'
}

/** An engine's address with the words in it. */
export function fillInWords(address: string, words: string): string {
  // Half of an emoji, as a cut text leaves it, has no encoding.
  return address.replace('%s', encodeURIComponent(words.toWellFormed()))
}
