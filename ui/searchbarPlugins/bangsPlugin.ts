import { fillInWords } from '../../ext/searchEngines/searchEngines.ts'
import { l } from '../../localization/index.ts'
import type { RemoteBang } from '../../messages/searchbar.ts'
import type { IconName } from '../elements/icon.ts'
import { tabEditor } from '../navbar/tabEditor.ts'
import { autocomplete, isStillTyped } from '../searchbar/autocomplete.ts'
import { type InputFlags, searchbar } from '../searchbar/searchbar.ts'
import { type Draw, searchbarPlugins } from '../searchbar/searchbarPlugins.ts'
import { tabs } from '../tabState/tabState.ts'
import { ipc } from '../util/ipc.ts'
import { searchEngine } from '../util/searchEngine.ts'
import { settings } from '../util/settings/settings.ts'
import { bangUseCounts } from './bangUseCounts.ts'
import { mayAskEngine } from './mayAskEngine.ts'

/** A command of the browser's own that is typed as an exclamation mark and a word. */
export interface CustomBang {
  /** With its exclamation mark. */
  phrase: string
  snippet?: string
  icon?: IconName
  /** Answers the text after the phrase with rows of the command's own. */
  showSuggestions?: (text: string, input: HTMLInputElement, flags: InputFlags) => Draw | Promise<Draw>
  /** Runs the command with the text after the phrase. */
  fn: (text: string) => void
  /** The command needs no text: it runs from its phrase alone. */
  isAction?: boolean
}

type Bang = CustomBang | RemoteBang

const NAME = 'bangs'
const SHOWN_AT_FIRST = 5
const MAX_REMOTE_FOR_ALL = 8

const customBangs: CustomBang[] = []

const isCustom = (bang: Bang): bang is CustomBang => 'fn' in bang

/** Parts a typed command into its phrase and the text after it. */
function split(typed: string): { phrase: string; text: string; custom: CustomBang | undefined } {
  const [phrase = ''] = typed.split(' ', 1)
  const custom = customBangs.find(bang => bang.phrase === phrase)
  return { phrase, text: typed.slice(phrase.length).trimStart(), custom }
}

/** The search engine's own shortcuts. Without a network the browser's commands are there all the same. */
async function findRemote(text: string): Promise<RemoteBang[]> {
  if (!mayAskEngine(text) || searchEngine.getCurrent().name !== 'DuckDuckGo') return []
  const found = await ipc.invoke('getRemoteBangs', text).catch(() => [])
  return text === '!' ? found.slice(0, MAX_REMOTE_FOR_ALL) : found
}

function choose(bang: Bang, input: HTMLInputElement, event: MouseEvent): void {
  if (isCustom(bang) && bang.isAction) {
    searchbar.openURL(bang.phrase, event)
    return
  }
  bangUseCounts.add(bang.phrase)
  input.value = `${bang.phrase} `
  input.focus()
  searchbar.showResults(input.value)
}

function addBang(bang: Bang, input: HTMLInputElement, fakeFocus: boolean): void {
  searchbarPlugins.addResult(NAME, {
    icon: isCustom(bang) ? (bang.icon ?? 'carbon:terminal') : 'carbon:search',
    iconImage: isCustom(bang) ? undefined : bang.image,
    title: bang.snippet,
    secondaryText: bang.phrase,
    fakeFocus,
    click: event => choose(bang, input, event),
  })
}

async function showBangs(text: string, input: HTMLInputElement, flags: InputFlags): Promise<Draw> {
  const { text: words, custom } = split(text)
  if (text.includes(' ')) {
    if (custom?.showSuggestions) return custom.showSuggestions(words, input, flags)
    if (words) return undefined
  }
  const remote = await findRemote(text)
  const own = customBangs.filter(({ phrase }) => phrase.startsWith(text))
  const bangs = bangUseCounts.rank<Bang>([...remote, ...own])
  const [first] = bangs

  if (text === '!') return () => drawAll(bangs, input)
  return () => {
    for (const bang of bangs.slice(0, SHOWN_AT_FIRST)) addBang(bang, input, bang === first)
    if (first && !flags.isDeletion && isStillTyped(input, text)) autocomplete(input, [[first.phrase]])
  }
}

function drawAll(bangs: readonly Bang[], input: HTMLInputElement): void {
  for (const bang of bangs.slice(0, SHOWN_AT_FIRST)) addBang(bang, input, false)
  searchbarPlugins.addResult(NAME, {
    icon: 'carbon:chevron-down',
    title: l('showMoreBangs'),
    click() {
      searchbarPlugins.reset(NAME)
      for (const bang of bangs) addBang(bang, input, false)
    },
  })
}

/** Runs a command whose text is to be opened; what it does not know is for the search engine. */
function runBang(typed: string): boolean {
  if (!typed.startsWith('!')) return false
  const { phrase, text, custom } = split(typed)
  bangUseCounts.add(phrase)

  const selected = tabs.getSelected()
  if (!custom?.isAction && !typed.includes(' ') && selected !== null) {
    tabEditor.show(selected, `${typed} `)
    return true
  }
  if (!custom) return false
  tabEditor.hide()
  custom.fn(text)
  return true
}

function registerUserBangs(): void {
  const stored = settings.get('customBangs')
  if (!Array.isArray(stored)) return
  for (const entry of stored) {
    const { phrase, snippet, redirect } = (entry ?? {}) as Record<string, unknown>
    if (typeof phrase !== 'string' || typeof redirect !== 'string' || !phrase || !redirect) continue
    bangsPlugin.registerCustomBang({
      phrase: `!${phrase}`,
      snippet: typeof snippet === 'string' ? snippet : '',
      isAction: !redirect.includes('%s'),
      fn(text) {
        const target = URL.parse(fillInWords(redirect, text))
        if (target && /^https?:$/.test(target.protocol)) searchbar.openURL(target.href)
        else console.warn('custom bang ignored: its address is not http(s)')
      },
    })
  }
}

/** Lists and runs the commands that begin with an exclamation mark. */
export const bangsPlugin = {
  /** Of two commands with one phrase the first runs. */
  registerCustomBang(bang: CustomBang): void {
    customBangs.push(bang)
  },

  initialize(): void {
    searchbarPlugins.register(NAME, {
      trigger: text => text.startsWith('!'),
      showResults: showBangs,
      // A command's own list can be long.
      dropsOutdated: text => text.includes(' '),
    })
    searchbarPlugins.registerURLHandler(runBang)
    registerUserBangs()
  },
}
