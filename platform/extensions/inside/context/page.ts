import {
  afterPage,
  isReserved,
  isWithinWindow,
  keepFromEngine,
  keyInputOf,
  timeOf,
} from '../../../shared/engineKeys.ts'
import { COMPOSITION } from '../../../shared/typing.ts'
import { hasUnsavedWork } from '../../../shared/unsavedWork.ts'
import { RECEIVER } from '../../shared/wire.ts'
import { globals, handle, tell } from '../line.ts'
import { waitForKeyboard } from './keyboard.ts'
import { whenKept } from './runtime.ts'

const POPUP = { least: 25, width: 800, height: 600 }
const MEASURE_DELAY = 30
const LOOK_EVERY = 500
/** Any other must not be looked into before it has loaded: its page would then come without our script. */
const EMPTY_FRAME = 'iframe:not([src], [srcdoc])'

const isOwn = (url: string) => url.startsWith(`${origin}/`)

/** Whatever would open a window of the engine's, or show a site inside ours, goes to the host. */
function handOverLinks(isTop: boolean): void {
  globals.open = (url: unknown, target: unknown) => {
    if (target === '_self') {
      if (url) location.assign(String(url))
      return globalThis
    }
    tell('page.open', new URL(String(url || 'about:blank'), document.baseURI).href)
    return null
  }
  function onClick(event: MouseEvent): void {
    const link = event.composedPath().find(node => node instanceof HTMLAnchorElement)
    if (!link?.href || link.hasAttribute('download') || event.button > 1) return
    const target = link.target || document.querySelector('base')?.target
    const isElsewhere =
      event.button === 1 || event.ctrlKey || event.shiftKey || /^_(?:blank|new|top)$/.test(target ?? '')
    if (!isElsewhere) return
    afterPage(event, () => {
      if (event.defaultPrevented) return
      event.preventDefault()
      tell('page.open', link.href)
    })
  }
  addEventListener('click', onClick, true)
  addEventListener('auxclick', onClick, true)
  if (!isTop) return
  const { navigation } = window
  navigation.addEventListener('navigate', event => {
    const { destination, downloadRequest } = event
    if (isOwn(destination.url) || downloadRequest !== null) return
    event.preventDefault()
    tell('page.leave', destination.url)
  })
  navigation.addEventListener('currententrychange', () => tell('page.moved', location.href))
}

function handOverInput(hasOwnWindow: boolean, page: Window = window): void {
  page.addEventListener(
    'keydown',
    event => {
      if (!event.isTrusted) return
      tell('page.typing')
      // In a text field Control with an arrow goes from word to word.
      const isHeld = event.altKey || ((event.ctrlKey || event.metaKey) && !event.key.startsWith('Arrow'))
      const isCommand = isHeld || /^F\d+$/.test(event.key)
      const report = () => (isCommand ? tell('page.key', keyInputOf(event)) : tell('page.escape'))
      if (isReserved(event)) report()
      // Before the engine is kept from it, which would look as if the page had taken it.
      else if (isCommand || event.key === 'Escape') afterPage(event, () => event.defaultPrevented || report())
      if (!hasOwnWindow || !isWithinWindow(event)) keepFromEngine(event)
    },
    true,
  )
  for (const type of COMPOSITION)
    page.addEventListener(type, () => tell('page.composition', type !== 'compositionend'), true)
  if (!hasOwnWindow) {
    page.addEventListener('wheel', event => event.ctrlKey && event.preventDefault(), { passive: false })
  }
  // The engine's menu would offer to reload or save the whole window.
  page.addEventListener('contextmenu', event => {
    if (!(event.composedPath()[0] as Element).matches?.(':read-write')) event.preventDefault()
  })
  page.addEventListener('pointerdown', event => event.isTrusted && tell('page.press', timeOf(event)), true)
  page.addEventListener('focus', () => tell('page.focus', true))
  page.addEventListener('blur', () => tell('page.focus', false))
}

/** Many an editor has a frame without an address, into which no script of ours comes. */
function handOverBareFrames(hasOwnWindow: boolean, followFocus: (page: Window) => void): void {
  const known = new WeakSet<Element>()
  let isLooking = false

  function handOver({ contentDocument, contentWindow }: HTMLIFrameElement): void {
    if (!contentDocument || !contentWindow || RECEIVER in contentWindow) return
    // A page that writes into such a frame takes all listeners off.
    observer.observe(contentDocument, { childList: true })
    const root = contentDocument.documentElement
    if (!root || known.has(root)) return
    known.add(root)
    handOverInput(hasOwnWindow, contentWindow)
    followFocus(contentWindow)
    if (contentDocument.hasFocus()) tell('page.focus', true)
  }

  const handOverEmpty = () => document.querySelectorAll<HTMLIFrameElement>(EMPTY_FRAME).forEach(handOver)

  function onEmptyFrame(frame: HTMLIFrameElement): void {
    handOver(frame)
    // Who writes into the first, empty document of a frame takes them off without a word.
    if (!isLooking) setInterval(handOverEmpty, LOOK_EVERY)
    isLooking = true
  }

  const observer = new MutationObserver(changes => {
    for (const { target, addedNodes } of changes) {
      const written = (target as Partial<Document>).defaultView?.frameElement
      if (written) handOver(written as HTMLIFrameElement)
      for (const node of addedNodes) {
        if (!(node instanceof Element)) continue
        if (node.matches(EMPTY_FRAME)) onEmptyFrame(node as HTMLIFrameElement)
        node.querySelectorAll<HTMLIFrameElement>(EMPTY_FRAME).forEach(onEmptyFrame)
      }
    }
  })
  function watch(root: Document | ShadowRoot): void {
    observer.observe(root, { childList: true, subtree: true })
    const onLoad = ({ target }: Event) =>
      target instanceof HTMLIFrameElement && !target.matches(EMPTY_FRAME) && handOver(target)
    root.addEventListener('load', onLoad, true)
  }
  watch(document)
  const { attachShadow } = Element.prototype
  Element.prototype.attachShadow = function (options) {
    const root = attachShadow.call(this, options)
    watch(root)
    return root
  }
}

/** Calls back with the size that the content wants, whenever that changes. */
function followSize(report: (width: number, height: number) => void): void {
  const limit = (length: number, most: number) => Math.min(most, Math.max(POPUP.least, Math.ceil(length)))
  const sheet = new CSSStyleSheet()
  let last = ''
  let isDue = false

  function measure(): void {
    isDue = false
    const root = document.documentElement
    // Without a doctype a root in the flow is as high as its frame, whatever its own height.
    const free = 'position:absolute!important;min-width:0!important;height:max-content!important'
    const sized = (width: string) => {
      sheet.replaceSync(`:root{${free};width:${width}!important}`)
      return root.getBoundingClientRect()
    }
    const { scrollTop } = root
    document.adoptedStyleSheets.push(sheet)
    const width = limit(sized('max-content').width, POPUP.width)
    const height = limit(sized(`${width}px`).height, POPUP.height)
    document.adoptedStyleSheets = document.adoptedStyleSheets.filter(each => each !== sheet)
    root.scrollTop = scrollTop
    if (last !== `${width} ${height}`) report(width, height)
    last = `${width} ${height}`
  }

  const soon = () => {
    if (!isDue) setTimeout(measure, MEASURE_DELAY)
    isDue = true
  }
  const changes = { subtree: true, childList: true, attributes: true, characterData: true }
  new MutationObserver(soon).observe(document, changes)
  new ResizeObserver(soon).observe(document.body ?? document.documentElement)
  for (const type of ['load', 'transitionend', 'change']) document.addEventListener(type, soon, true)
  measure()
}

function followTitle(): void {
  let last: string | undefined
  const report = () => {
    if (document.title !== last) tell('page.title', document.title)
    last = document.title
  }
  new MutationObserver(report).observe(document.head, { subtree: true, childList: true, characterData: true })
  report()
}

/** What a page needs that is shown in a popup, a tab or a window. */
export function servePage(isTop: boolean): void {
  // Popups and tabs are part of a window of ours.
  const hasOwnWindow = [...location.ancestorOrigins].every(each => each === origin)
  handOverLinks(isTop)
  handOverInput(hasOwnWindow)
  handOverBareFrames(hasOwnWindow, hasOwnWindow ? () => {} : waitForKeyboard())
  handle('page.hasUnsavedWork', hasUnsavedWork)
  if (!isTop) return
  // Many an options page saves and closes in one go.
  globals.close = () => void whenKept().then(() => tell('page.close'))
  handle('page.followSize', () => followSize((width, height) => tell('page.size', width, height)))
  handle('page.followTitle', followTitle)
  handle('page.name', (title: string) => {
    document.title ||= title
  })
}
