import { withoutWww } from '../../ext/addresses.ts'
import { isErrorPage } from '../../ext/netErrors/errorPage.ts'
import { agentPanel } from '../agentPanel/agentPanel.ts'
import type { IconName } from '../elements/icon.ts'
import { tabEditor } from '../navbar/tabEditor.ts'
import { searchbar } from '../searchbar/searchbar.ts'
import { tabs, tasks } from '../tabState/tabState.ts'
import { browserParity } from '../tabs/browserParity.ts'
import { droppedAddress } from '../util/droppedFile.ts'
import { urlParser } from '../util/urlParser.ts'
import { keybindings } from '../windows/keybindings.ts'

interface Shown {
  icon: IconName
  tooltip?: string
  host: string
  path: string
  /** It's the address of a web site. */
  isSite?: boolean
}

/** In pixels; less is the tremor of a click. */
const LEAST_DRAG = 4

const EMPTY: Shown = { icon: 'carbon:search', host: '', path: 'Search the web or type a URL' }
const SITES: Partial<Record<string, Pick<Shown, 'icon' | 'tooltip'>>> = {
  'https:': { icon: 'carbon:locked', tooltip: 'Connection is secure' },
  'http:': { icon: 'carbon:warning-alt', tooltip: 'Not secure' },
}

const pill = document.getElementById('omnibox') as HTMLElement
const icon = document.getElementById('omnibox-icon') as HTMLElement
const host = document.getElementById('omnibox-host') as HTMLElement
const path = document.getElementById('omnibox-path') as HTMLElement

/** A lock is for a page that came over a secure connection, not for the notice that none could be made. */
const FAILED: Partial<Shown> = { icon: 'carbon:information', tooltip: undefined }

function describe(address: string): Shown {
  const url = URL.parse(address)
  const site = url && SITES[url.protocol]
  if (!site) return { icon: 'carbon:information', host: address, path: '' }
  const rest = url.pathname + url.search + url.hash
  return { ...site, isSite: true, host: withoutWww(url.host), path: rest === '/' ? '' : rest }
}

/** Tells how much of the address at rest lies left of a place on the screen, also once the field covers it. */
function measureAddress(): (x: number) => number {
  const middles = [host, path].flatMap(({ firstChild: text }) =>
    [...(text?.textContent ?? '')].map((_, index) => {
      const letter = new Range()
      letter.setStart(text!, index)
      letter.setEnd(text!, index + 1)
      const { left, width } = letter.getBoundingClientRect()
      return left + width / 2
    }),
  )
  return x => middles.filter(middle => middle < x).length
}

/**
 * The press was on the address at rest, and can begin a drag or a double click. The field that has taken its place may show
 * the address further right, behind its scheme.
 */
function selectFrom(press: MouseEvent, lengthBefore: (x: number) => number): void {
  const { input } = tabEditor
  const start = input.value.indexOf(host.textContent ?? '')
  const anchor = start + lengthBefore(press.clientX)
  input.addEventListener(
    'mousedown',
    event => {
      if (event.detail !== 2) return
      event.preventDefault()
      const [before = ''] = /\w*$/.exec(input.value.slice(0, anchor)) ?? []
      const [after = ''] = /^\w*/.exec(input.value.slice(anchor)) ?? []
      input.setSelectionRange(anchor - before.length, anchor + after.length)
    },
    { once: true },
  )
  const drag = new AbortController()
  const { signal } = drag
  const end = () => drag.abort()
  addEventListener(
    'mousemove',
    ({ clientX, buttons }) => {
      if (!(buttons & 1)) end()
      else if (Math.abs(clientX - press.clientX) >= LEAST_DRAG) {
        const offset = start + lengthBefore(clientX)
        input.setSelectionRange(Math.min(anchor, offset), Math.max(anchor, offset))
      }
    },
    { signal },
  )
  addEventListener('mouseup', end, { signal })
}

function onPress(event: MouseEvent): void {
  // The buttons at a mouse's side go back and forward, here as everywhere.
  if (event.button > 2 || tabEditor.isShown) return
  event.preventDefault()
  const lengthBefore = event.button === 0 ? measureAddress() : undefined
  omnibox.edit()
  if (lengthBefore) selectFrom(event, lengthBefore)
}

/** A link or a file opens. A text is for the user to finish; the open field takes one by itself. */
async function onDrop(event: DragEvent): Promise<void> {
  const { dataTransfer: data } = event
  const selected = tabs.getSelected()
  if (data?.files.length || data?.getData('URL')) {
    event.preventDefault()
    const url = await droppedAddress(data)
    // Not as typed: it could name a command.
    if (url) searchbar.events.emit('url-selected', { url, background: false })
  } else if (!tabEditor.isShown && selected !== null) {
    event.preventDefault()
    tabEditor.show(selected, data?.getData('text/plain'))
  }
}

function reload(): void {
  const selected = tabs.getSelected()
  if (selected !== null && tabs.get(selected)?.url) browserParity.reload(selected)
}

/** The address pill of the toolbar, and the two fields of the new tab page that stand for it. */
export const omnibox = {
  update(): void {
    const selected = tabs.getSelected()
    if (selected === null) return
    const url = tabs.get(selected)?.url ?? ''
    const source = urlParser.getSourceURL(url)
    const address = source === 'zuli://newtab' ? '' : source
    const isFailed = isErrorPage(url)
    const shown = address ? { ...describe(address), ...(isFailed && FAILED) } : EMPTY

    pill.classList.toggle('is-empty', !address)
    pill.classList.toggle('is-site', shown.isSite === true)
    icon.className = `i ${shown.icon}`
    icon.title = shown.tooltip ?? ''
    // The icon can tell more about a page that came.
    if (shown.isSite && !isFailed) icon.dataset.site = '1'
    else delete icon.dataset.site
    host.textContent = shown.host
    path.textContent = shown.path
  },

  /** Tells the style sheet where the result list belongs. */
  positionSearchbar(): void {
    const { left, width, bottom } = pill.getBoundingClientRect()
    for (const [name, value] of Object.entries({ left, width, bottom })) {
      searchbar.el.style.setProperty(`--omnibox-${name}`, `${Math.round(value)}px`)
    }
  },

  edit(): void {
    const selected = tabs.getSelected()
    if (tabEditor.isShown || selected === null) return
    omnibox.positionSearchbar()
    tabEditor.show(selected)
  },

  initialize(): void {
    pill.addEventListener('mousedown', onPress)
    pill.addEventListener('dragover', event => event.preventDefault())
    pill.addEventListener('drop', onDrop)
    tasks.on('tab-selected', omnibox.update)
    tasks.on('tab-updated', (...[tabId, key]) => {
      if (key === 'url' && tabId === tabs.getSelected()) omnibox.update()
    })

    const reloadButton = document.getElementById('reload-button') as HTMLButtonElement
    reloadButton.title = `Reload${keybindings.hint('reload')}`
    reloadButton.addEventListener('click', reload)

    bindSearchButton()
    bindAgentPrompt()

    new MutationObserver(() => {
      if (document.body.classList.contains('is-edit-mode')) omnibox.positionSearchbar()
    }).observe(document.body, { attributeFilter: ['class'] })
    // With the window, and with the buttons beside it: those of extensions come later.
    new ResizeObserver(omnibox.positionSearchbar).observe(pill)
  },
}

function bindSearchButton(): void {
  const button = document.getElementById('ntp-search') as HTMLButtonElement
  button.addEventListener('mousedown', event => event.preventDefault())
  button.addEventListener('click', event => {
    // A click on the page area closes the editor.
    event.stopPropagation()
    omnibox.edit()
  })
}

function bindAgentPrompt(): void {
  const form = document.getElementById('ntp-agent') as HTMLFormElement
  const input = document.getElementById('ntp-agent-input') as HTMLInputElement
  form.addEventListener('click', event => {
    event.stopPropagation()
    tabEditor.hide()
    if (event.target !== input) input.focus()
  })
  input.addEventListener('focus', tabEditor.hide)
  form.addEventListener('submit', event => {
    event.preventDefault()
    const text = input.value.trim()
    input.value = ''
    agentPanel.ask(text)
  })
}
