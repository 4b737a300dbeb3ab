import { batchConsoleLines } from './consoleLines.ts'
import {
  type ControlledFrame,
  GUEST_TAG,
  type GuestElementEvents,
  isPage,
  type NewWindowEvent,
} from './controlledFrame.ts'
import { type Cover, coverGuest } from './cover.ts'
import { type GuestCommands, type GuestEvent, type GuestQuestion, isHeldAddress } from './guestWire.ts'
import { lendKeyboard } from './keyboardLoan.ts'
import { keepFocusFromLateGuests } from './lateFocus.ts'
import { toPng } from './pictures.ts'
import { holdsPointer, lockPointer, unlockPointer } from './pointerLock.ts'
import { watchSandboxed } from './sandboxed.ts'
import { blockScripts } from './scriptBlock.ts'
import type { FromPage, Rectangle } from './wire.ts'

/**
 * Above the interface's page area, below its menus and dialogs. A page that is larger than the window would widen
 * the interface if it were not cut off.
 */
const LAYER_STYLE = 'position:fixed;inset:0;overflow:hidden;z-index:11;pointer-events:none'
const GUEST_STYLE = 'position:absolute;border:0;pointer-events:auto;visibility:hidden'
/** Lines of a page's console within a second. */
const FLOOD = 1000
const TORRENT = 3000
const ALL_DATA = {
  cookies: true,
  persistentCookies: true,
  sessionCookies: true,
  localStorage: true,
  indexedDB: true,
  fileSystems: true,
  cache: true,
}

interface Guest {
  element: ControlledFrame
  cover?: Cover
  zoom: number
  isShown: boolean
  /** The one shown last has the highest. */
  layer?: number
  /** How many want it drawn even while it is hidden. */
  watchers: number
  /** Takes each listener off again. */
  undo: (() => void)[]
  /** Absent as long as nobody wanted to stop them. */
  runsScripts?: boolean
  /** Stays open until the element goes, as the engine refuses a dialog once its event is collected. */
  lastDialog?: Event
}

/** The engine holds on to an element for as long as anybody listens to it. */
function listen<Name extends keyof GuestElementEvents>(
  { element, undo }: Guest,
  name: Name,
  listener: (event: GuestElementEvents[Name]) => void,
): void {
  element.addEventListener(name, listener as EventListener)
  undo.push(() => element.removeEventListener(name, listener as EventListener))
}

function stopListening(guest: Guest): void {
  for (const undo of guest.undo.splice(0)) undo()
}

const prevent = (event: Event) => event.preventDefault()

/** Each load puts the engine back to a zoom for the whole site, which it writes to the disk. */
async function zoom(guest: Guest): Promise<void> {
  await guest.element.setZoomMode('per-view')
  guest.element.setZoom(guest.zoom)
}

/** The engine stops drawing what is wholly transparent; this is less than one step of any colour. */
const UNSEEN = '0.002'
/** What is covered gets one frame a second. */
const ABOVE_ALL = 2 ** 31 - 1

function draw(guest: Guest): void {
  const { element, isShown, watchers, layer } = guest
  if (!isShown) unlockPointer(element)
  const isUnseen = !isShown && watchers > 0
  Object.assign(element.style, {
    visibility: isShown || isUnseen ? '' : 'hidden',
    zIndex: isUnseen ? ABOVE_ALL : (layer ?? ''),
    opacity: isUnseen ? UNSEEN : '',
    pointerEvents: isUnseen ? 'none' : 'auto',
  })
  guest.cover?.follow()
}

/** The body is there as soon as the parser has met it, long before the page has loaded. */
function whenBody(): Promise<void> {
  return new Promise(resolve => {
    if (document.body) return resolve()
    const observer = new MutationObserver(() => {
      if (!document.body) return
      observer.disconnect()
      resolve()
    })
    observer.observe(document, { childList: true, subtree: true })
  })
}

/** Owns the elements that hold the pages of tabs. An element is never moved: that would load its page anew. */
export function ownGuests(
  send: (message: FromPage) => void,
  refuseQuestions: () => Promise<void>,
): GuestCommands {
  const guests = new Map<string, Guest>()
  /** The engine answers a question with "no" when its event is collected: these stay until they are answered. */
  const questions = new Map<number, Event>()
  let lastQuestion = 0
  let topmost = 0
  let layer: HTMLElement | undefined

  const elementOf = (id: string) => guests.get(id)?.element
  // First, as it keeps the focus events of a loan from all later listeners.
  const loans = lendKeyboard(elementOf, giveKeyboard)

  /** When something of the interface last took the keyboard. What had it before the window lost it only gets it back. */
  let interfaceFocused = 0
  let keyboardHolder: EventTarget | null = null
  let returnedTo: EventTarget | null = null
  /** What has got the keyboard from the interface, until that was told. */
  let given: EventTarget | null = null
  let lastInInterface: EventTarget | null = null
  addEventListener('focusin', ({ target }) => {
    if (!isPage(target)) lastInInterface = target
    if (!isPage(target) && target !== keyboardHolder && target !== returnedTo) interfaceFocused = Date.now()
    returnedTo = null
    keyboardHolder = target
    given = target
  })
  addEventListener('focusout', ({ target }) => {
    // The window as a whole loses the keyboard without a change of the active element.
    if (target === document.activeElement) return
    keyboardHolder = null
    given = null
  })
  const letGoOfFocus = keepFocusFromLateGuests(owner => {
    returnedTo = owner
  })

  /** The window hears of no focus that goes from one guest to another. */
  function giveKeyboard(element: HTMLElement): void {
    if (document.activeElement !== element) given = element
    element.focus({ preventScroll: true })
  }

  function take<Name extends keyof GuestElementEvents>(
    question: number,
  ): GuestElementEvents[Name] | undefined {
    const event = questions.get(question)
    questions.delete(question)
    return event as GuestElementEvents[Name] | undefined
  }

  function report(id: string, guest: Guest): void {
    const tell = (event: GuestEvent) => send({ type: 'guest', id, event })
    const ask = (event: Event, question: GuestQuestion) => {
      event.preventDefault()
      questions.set(++lastQuestion, event)
      tell({ type: 'question', question: lastQuestion, ...question })
    }
    listen(guest, 'loadabort', ({ url, isTopLevel, code, reason }) =>
      tell({ type: 'failed', url, isMainFrame: isTopLevel, code, reason }),
    )
    listen(guest, 'audiostatechanged', ({ audible }) => tell({ type: 'audible', isAudible: audible }))
    listen(
      guest,
      'consolemessage',
      batchConsoleLines(lines => tell({ type: 'console', lines })),
    )
    let count = 0
    let since = 0
    listen(guest, 'consolemessage', ({ timeStamp }) => {
      if (timeStamp - since > 1000) [count, since] = [0, timeStamp]
      if (++count === FLOOD || count === TORRENT) tell({ type: 'consoleFlood', isTorrent: count === TORRENT })
    })
    listen(guest, 'close', () => tell({ type: 'closed' }))
    listen(guest, 'dialog', event =>
      ask(event, {
        kind: 'dialog',
        dialog: event.messageType,
        message: event.messageText,
        defaultText: event.defaultPromptText,
        url: event.url,
      }),
    )
    listen(guest, 'permissionrequest', event =>
      ask(event, { kind: 'permission', permission: event.permission, url: event.url ?? event.origin ?? '' }),
    )
    listen(guest, 'newwindow', event =>
      ask(event, {
        kind: 'newWindow',
        url: event.targetUrl,
        disposition: event.windowOpenDisposition,
        width: event.initialWidth,
        height: event.initialHeight,
      }),
    )
    // The page's own frames tell what was clicked; the menu for it is the interface's.
    const { contextMenus } = guest.element
    contextMenus.addEventListener('show', prevent)
    guest.undo.push(() => contextMenus.removeEventListener('show', prevent))
  }

  function place(element: ControlledFrame, { x, y, width, height }: Rectangle): void {
    Object.assign(element.style, {
      left: `${x}px`,
      top: `${y}px`,
      width: `${width}px`,
      height: `${height}px`,
    })
  }

  async function make(
    id: string,
    partition: string,
    bounds: Rectangle,
    start: (element: ControlledFrame) => void,
  ): Promise<Guest> {
    await whenBody()
    if (!layer) {
      layer = document.createElement('div')
      layer.style.cssText = LAYER_STYLE
      // Drag areas apply in document order: the interface's own must come after this element, which spans them.
      document.body.prepend(layer)
    }
    const element = document.createElement(GUEST_TAG) as ControlledFrame
    const guest: Guest = { element, zoom: 1, isShown: false, watchers: 0, undo: [] }
    guests.set(id, guest)
    element.partition = partition
    element.style.cssText = GUEST_STYLE
    place(element, bounds)
    report(id, guest)
    listen(guest, 'loadcommit', ({ isTopLevel }) => {
      // The engine forgets the zoom whenever the page changes to another site.
      if (isTopLevel && guest.zoom !== 1) zoom(guest)
    })
    layer.append(element)
    start(element)
    return guest
  }

  document.addEventListener('webkitfullscreenchange', () => {
    for (const [id, { element }] of guests) {
      const isOn = document.fullscreenElement === element
      if (isOn === element.hasAttribute('data-fullscreen')) continue
      element.toggleAttribute('data-fullscreen', isOn)
      send({ type: 'guest', id, event: { type: 'fullscreen', isOn } })
    }
  })

  return {
    ...loans,
    async create(id, partition, bounds, address) {
      const isHeld = isHeldAddress(address)
      const guest = await make(id, partition, bounds, element => {
        element.src = address
      })
      const next = (name: 'loadstart' | 'loadstop') => new Promise(resolve => listen(guest, name, resolve))
      await next(isHeld ? 'loadstart' : 'loadstop')
      guest.element.setZoomMode('per-view')
      // Sites would be told that the browser is a "ControlledFrame". The page loads anew with it.
      guest.element.setClientHintsUABrandEnabled(false)
      if (isHeld) await next('loadstart')
    },
    async adopt(id, partition, bounds, question) {
      const request: NewWindowEvent | undefined = take<'newwindow'>(question)
      if (!request) throw new Error('The window is no longer asked for')
      await make(id, partition, bounds, element => request.window.attach(element))
    },
    retire(id) {
      const guest = guests.get(id)
      if (!guest) return
      stopListening(guest)
      // This page would crash if the element went just as a dialog opens: one that stays open keeps back the next.
      listen(guest, 'dialog', event => {
        event.preventDefault()
        guest.lastDialog = event
      })
      guest.isShown = false
      draw(guest)
      guest.element.setAudioMuted(true)
    },
    remove(id) {
      const guest = guests.get(id)
      if (!guest) return
      stopListening(guest)
      guest.element.remove()
      guest.cover?.remove()
      guests.delete(id)
    },
    clear: async id => elementOf(id)?.clearData({ since: 0 }, ALL_DATA),
    clearCache: async id => elementOf(id)?.clearData({ since: 0 }, { cache: true }),

    show(id) {
      const guest = guests.get(id)
      if (!guest) return
      guest.layer = ++topmost
      guest.isShown = true
      draw(guest)
    },
    hide(id) {
      const guest = guests.get(id)
      if (!guest) return
      guest.isShown = false
      draw(guest)
    },
    keepDrawn(id, isWanted) {
      const guest = guests.get(id)
      if (!guest) return
      guest.watchers += isWanted ? 1 : -1
      draw(guest)
    },
    makeInert: id => elementOf(id)?.setAttribute('inert', ''),
    setBounds(id, bounds) {
      const guest = guests.get(id)
      if (!guest) return
      place(guest.element, bounds)
      guest.cover?.follow()
    },
    setBackground(id, color) {
      const element = elementOf(id)
      if (element) element.style.background = color
    },
    focus(id, asked = Number.POSITIVE_INFINITY) {
      // Nobody asks for it with a menu open but in ignorance of that.
      if (document.activeElement?.closest('[role="menu"]')) return
      if (keyboardHolder && interfaceFocused > asked) return
      if (holdsPointer(elementOf(id))) return
      letGoOfFocus()
      const guest = guests.get(id)
      if (guest?.cover) guest.cover.focus()
      else if (guest) giveKeyboard(guest.element)
    },
    givenBy(id) {
      if (!given || given !== elementOf(id)) return undefined
      given = null
      const isMenu = lastInInterface instanceof Element && lastInInterface.closest('[role="menu"]')
      return isMenu ? 'menu' : 'other'
    },
    takeKeyboard(id, age) {
      if (given === elementOf(id)) given = null
      letGoOfFocus(age)
    },
    loseKeyboard(id) {
      const element = elementOf(id)
      if (!element || document.activeElement !== element) return
      element.blur()
      window.focus()
    },
    cover(id, page) {
      const guest = guests.get(id)
      if (!guest) return
      guest.cover?.remove()
      guest.cover = page ? coverGuest(guest.element, page, refuseQuestions) : undefined
    },
    async lockPointer(id) {
      const guest = guests.get(id)
      if (!guest?.isShown) return false
      await lockPointer(guest.element, event => send({ type: 'guest', id, event }))
      return true
    },
    unlockPointer: id => unlockPointer(elementOf(id)),

    reload: id => elementOf(id)?.reload(),
    stop: id => elementOf(id)?.stop(),
    setZoom(id, factor) {
      const guest = guests.get(id)
      if (!guest) return
      guest.zoom = factor
      zoom(guest)
    },
    setMuted: (id, isMuted) => elementOf(id)?.setAudioMuted(isMuted),
    setRunsScripts(id, runsScripts) {
      const guest = guests.get(id)
      if (!guest) return
      if (guest.runsScripts === undefined) blockScripts(guest.element, () => !guest.runsScripts)
      guest.runsScripts = runsScripts
    },
    async watchSandboxed(id, script) {
      const element = elementOf(id)
      if (!element) return
      await watchSandboxed(element, script, message =>
        send({ type: 'guest', id, event: { type: 'sandboxed', message } }),
      )
    },

    answerDialog(question, isAccepted, text) {
      const dialog = take<'dialog'>(question)?.dialog
      if (isAccepted) dialog?.ok(text)
      else dialog?.cancel()
    },
    answerPermission(question, isAllowed) {
      const request = take<'permissionrequest'>(question)?.request
      if (isAllowed) request?.allow()
      else request?.deny()
    },
    refuseWindow: question => take<'newwindow'>(question)?.window.discard(),
    toPng,
  }
}
