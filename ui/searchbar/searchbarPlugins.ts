import { urlParser } from '../util/urlParser.ts'
import type { InputFlags } from './searchbar.ts'
import { createHeading, createItem, type SearchbarItem } from './searchbarItem.ts'

/** From top to bottom; the top answer stands above them all. */
const displayOrder = [
  'developmentModeNotification',
  'calculatorPlugin',
  'restoreTask',
  'simpleBookmarkTagInput',
  'placeSuggestions',
  'bangs',
  'places',
  'fullTextPlaces',
  'searchSuggestions',
  'instantAnswers',
  'shortcutButtons',
  'updateNotifications',
] as const

export type PluginName = (typeof displayOrder)[number]

/** Draws an answer into the plugin's emptied rows; nothing stands for an answer without rows. */
export type Draw = (() => void) | undefined

type Typed = [text: string, input: HTMLInputElement, flags: InputFlags]

export interface SearchbarPlugin {
  /** Whether the plugin answers a text; without it, every text. */
  trigger?: (text: string) => boolean
  /** Finds the answer, now or later. It is not drawn when an answer to a newer text was there first. */
  showResults?: (...typed: Typed) => Draw | Promise<Draw>
  /** Whether the answer to a text is not worth drawing once the user has typed on. */
  dropsOutdated?: (text: string) => boolean
  /** Waits until typing has paused for so long, in ms. */
  delay?: number
}

interface Result {
  row: HTMLElement
  /** The address without a passage of the page: results with the same one are duplicates. */
  urlKey?: string
}

interface RegisteredPlugin extends SearchbarPlugin {
  results: Result[]
  /** The number of the run that the rows answer. */
  shownRun: number
  timer?: ReturnType<typeof setTimeout>
}

const bar = document.getElementById('searchbar') as HTMLElement
const topAnswerArea = bar.querySelector('.top-answer-area') as HTMLElement
const containers = Object.fromEntries(displayOrder.map(name => [name, createContainer(name)])) as Record<
  PluginName,
  HTMLElement
>
/** In the order in which they run. */
const plugins = new Map<PluginName, RegisteredPlugin>()
const urlHandlers: ((text: string) => boolean)[] = []

let topAnswerOf: PluginName | undefined
let openURL: (url: string, event: MouseEvent) => void = () => {}
let latestRun = 0

function createContainer(name: PluginName): HTMLElement {
  const container = document.createElement('div')
  container.className = 'searchbar-plugin-container'
  container.dataset.plugin = name
  bar.append(container)
  return container
}

function registered(name: PluginName): RegisteredPlugin {
  const plugin = plugins.get(name)
  if (!plugin) throw new ReferenceError(`There is no search-bar plugin "${name}".`)
  return plugin
}

const report = (name: PluginName, error: unknown) =>
  console.error(`error in searchbar plugin "${name}":`, error)

async function answer(name: PluginName, run: number, typed: Typed): Promise<void> {
  const plugin = registered(name)
  try {
    const draw = await plugin.showResults?.(...typed)
    if (run < plugin.shownRun || (run < latestRun && plugin.dropsOutdated?.(typed[0]))) return
    searchbarPlugins.reset(name)
    plugin.shownRun = run
    draw?.()
  } catch (error) {
    report(name, error)
  }
}

const keyOf = ({ url }: SearchbarItem): string | undefined =>
  url === undefined ? undefined : urlParser.removeTextFragment(url)

/** Whether the address is shown already. Rows that still answer an older text make way for the new one. */
function isShown(urlKey: string, { shownRun }: RegisteredPlugin): boolean {
  for (const other of plugins.values()) {
    const index = other.results.findIndex(result => result.urlKey === urlKey)
    if (index === -1) continue
    if (other.shownRun >= shownRun) return true
    for (const { row } of other.results.splice(index, 1)) row.remove()
  }
  return false
}

/** Takes the row's text or address into the field, to be changed there. */
function copyToInput(event: KeyboardEvent): void {
  const row = event.currentTarget as HTMLElement
  if (event.target !== row || (event.key !== 'ArrowRight' && event.key !== ' ')) return
  event.preventDefault()
  const input = document.getElementById('tab-editor-input') as HTMLInputElement
  input.value = row.dataset.url ?? ''
  input.focus()
}

/**
 * The features that answer a typed text with rows. Each has a place of its own in the result list, and none can keep
 * another one from answering.
 */
export const searchbarPlugins = {
  register(name: PluginName, plugin: SearchbarPlugin): void {
    plugins.set(name, { ...plugin, results: [], shownRun: latestRun })
  },

  run(...typed: Typed): void {
    const run = ++latestRun
    const [text] = typed
    for (const [name, plugin] of plugins) {
      clearTimeout(plugin.timer)
      try {
        if (!plugin.showResults || plugin.trigger?.(text) === false) searchbarPlugins.reset(name)
        else if (plugin.delay) plugin.timer = setTimeout(answer, plugin.delay, name, run, typed)
        else answer(name, run, typed)
      } catch (error) {
        report(name, error)
      }
    }
  },

  /** Takes the plugin's rows away, and its top answer. */
  reset(name: PluginName): void {
    const plugin = registered(name)
    plugin.results = []
    plugin.shownRun = latestRun
    containers[name].replaceChildren()
    if (topAnswerOf !== name) return
    topAnswerArea.replaceChildren()
    topAnswerOf = undefined
  },

  /** Takes all rows away; answers that are still on their way are not drawn any more. */
  clearAll(): void {
    latestRun++
    for (const [name, { timer }] of plugins) {
      clearTimeout(timer)
      searchbarPlugins.reset(name)
    }
  },

  /** Adds a row, unless its address is shown already. */
  addResult(name: PluginName, item: SearchbarItem, { allowDuplicates = false } = {}): void {
    const plugin = registered(name)
    const { url } = item
    const urlKey = allowDuplicates ? undefined : keyOf(item)
    if (urlKey !== undefined && isShown(urlKey, plugin)) return

    const open = url === undefined ? undefined : (event: MouseEvent) => openURL(url, event)
    const row = createItem({ ...item, click: item.click ?? open })
    if (url !== undefined) {
      row.dataset.url = url
      row.addEventListener('keydown', copyToInput)
    }
    containers[name].append(row)
    plugin.results.push({ row, urlKey })
  },

  addHeading(name: PluginName, heading: { text?: string }): void {
    containers[name].append(createHeading(heading))
  },

  /** Puts the one best answer above all rows, in place of any other. */
  setTopAnswer(name: PluginName, item: SearchbarItem): void {
    if (topAnswerOf) {
      const owner = registered(topAnswerOf)
      owner.results = owner.results.filter(({ row }) => row.parentElement !== topAnswerArea)
    }
    const { url } = item
    const row = createItem(item)
    row.dataset.plugin = name
    if (url !== undefined) {
      row.dataset.url = url
      row.addEventListener('click', event => openURL(url, event))
    }
    topAnswerArea.replaceChildren(row)
    topAnswerOf = name
    registered(name).results.push({ row, urlKey: keyOf(item) })
  },

  getTopAnswer: (name = topAnswerOf): Element | null =>
    name === topAnswerOf ? topAnswerArea.firstElementChild : null,

  getContainer: (name: PluginName): HTMLElement => containers[name],

  /** The number of a plugin's rows, its top answer included; without a name, that of all. */
  getResultCount(name?: PluginName): number {
    if (name) return registered(name).results.length
    return [...plugins.values()].reduce((count, { results }) => count + results.length, 0)
  },

  /** Lets a feature take over a text that is to be opened. */
  registerURLHandler(handler: (text: string) => boolean): void {
    urlHandlers.push(handler)
  },

  runURLHandlers: (text: string): boolean => urlHandlers.some(handler => handler(text)),

  /** Sets what opens a chosen row. */
  initialize(opener: (url: string, event: MouseEvent) => void): void {
    openURL = opener
  },
}
