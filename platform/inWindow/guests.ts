import { isGuest, isPage } from './controlledFrame.ts'
import { GuestElement } from './guestElement.ts'
import { reportGuests } from './guestEvents.ts'
import { type GuestCommands, type GuestEvent, isHeldAddress } from './guestWire.ts'
import { lendKeyboard } from './keyboardLoan.ts'
import {
  claimKeyboard,
  isLater,
  isOvertaken,
  keepFocusFromLateGuests,
  keyboardComes,
  keysHaveCome,
} from './lateFocus.ts'
import { watchMissedPresses } from './missedPresses.ts'
import { toPng } from './pictures.ts'
import { holdsPointer, lockPointer, unlockPointer } from './pointerLock.ts'
import { followUser } from './usersPlace.ts'
import type { FromPage, Rectangle } from './wire.ts'

/**
 * Above the interface's page area, below its menus and dialogs. A page that is larger than the window would widen
 * the interface if it were not cut off.
 */
const LAYER_STYLE = 'position:fixed;inset:0;overflow:clip;z-index:11;pointer-events:none'
const ALL_DATA = {
  cookies: true,
  persistentCookies: true,
  sessionCookies: true,
  localStorage: true,
  indexedDB: true,
  fileSystems: true,
  cache: true,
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

/** Owns the guests of a window. */
export function ownGuests(
  send: (message: FromPage) => void,
  refuseQuestions: () => Promise<void>,
): GuestCommands {
  const guests = new Map<string, GuestElement>()
  const { report, takeNewWindow, answers } = reportGuests()
  const tell = (id: string, event: GuestEvent) => send({ type: 'guest', id, event })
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
  function noteHolder(target: EventTarget | null): void {
    if (!isPage(target)) lastInInterface = target
    if (!isPage(target) && target !== keyboardHolder && target !== returnedTo) interfaceFocused = Date.now()
    returnedTo = null
    keyboardHolder = target
    given = target
  }
  addEventListener('focusin', ({ target }) => noteHolder(target))
  addEventListener('focusout', ({ target }) => {
    // The window as a whole loses the keyboard without a change of the active element.
    if (target === document.activeElement) return
    keyboardHolder = null
    given = null
  })
  const usersPlace = followUser()
  const focusKeeper = keepFocusFromLateGuests(noteHolder, owner => {
    returnedTo = owner
  })

  /** The window hears of no focus that goes from one guest to another. */
  function giveKeyboard(element: HTMLElement): void {
    usersPlace.goTo(element)
    // It has it already: to be given it once more would take it from the frame that the user has pressed in.
    if (document.activeElement === element && !document.hasFocus()) return
    given = element
    element.focus({ preventScroll: true })
  }

  /** After a press the window can believe that a guest has the keyboard which it has lost: `focus` alone does nothing then. */
  function giveKeyboardAgain(element: HTMLElement): void {
    element.blur()
    giveKeyboard(element)
  }

  function giveKeyboardTo(id: string): void {
    const { cover, element } = guests.get(id) ?? {}
    if (cover) {
      usersPlace.goTo(cover.frame)
      cover.focus()
    } else if (element) giveKeyboard(element)
  }

  function loseKeyboard(element: HTMLElement): void {
    element.blur()
    window.focus()
  }

  // The window would take the keyboard away.
  addEventListener('mousedown', event => {
    if (!isPage(event.target)) return
    event.preventDefault()
    giveKeyboardAgain(event.target)
  })
  watchMissedPresses((element, press) => {
    for (const [id, guest] of guests) if (guest.element === element) tell(id, { type: 'missedPress', press })
  })

  async function make(id: string, partition: string, bounds: Rectangle): Promise<GuestElement> {
    await whenBody()
    if (!layer) {
      layer = document.createElement('div')
      layer.style.cssText = LAYER_STYLE
      // Drag areas apply in document order: the interface's own must come after this element, which spans them.
      document.body.prepend(layer)
    }
    const guest = new GuestElement(partition, bounds)
    guests.set(id, guest)
    // First, as the id is for nobody who reads what the page writes there.
    guest.on('consolemessage', event => {
      const { message } = event
      if (!message.startsWith(id)) return
      event.stopImmediatePropagation()
      tell(id, { type: 'byConsole', message: JSON.parse(message.slice(id.length)) })
    })
    report(guest, event => tell(id, event))
    layer.append(guest.element)
    return guest
  }

  document.addEventListener('webkitfullscreenchange', () => {
    for (const [id, guest] of guests) {
      guest.draw()
      const { element } = guest
      const isOn = document.fullscreenElement === element
      if (isOn === element.hasAttribute('data-fullscreen')) continue
      element.toggleAttribute('data-fullscreen', isOn)
      tell(id, { type: 'fullscreen', isOn })
    }
  })

  let scale = devicePixelRatio
  addEventListener('resize', () => {
    if (devicePixelRatio === scale) return
    scale = devicePixelRatio
    // The engine's own zoom of the window takes its pages along.
    for (const guest of guests.values()) guest.setZoom()
  })

  return {
    ...loans,
    async create(id, partition, bounds, address) {
      const isHeld = isHeldAddress(address)
      const guest = await make(id, partition, bounds)
      guest.element.src = address
      const next = (name: 'loadstart' | 'loadstop') => new Promise(resolve => guest.on(name, resolve))
      await next(isHeld ? 'loadstart' : 'loadstop')
      // Sites would be told that the browser is a "ControlledFrame". The page loads anew with it.
      guest.element.setClientHintsUABrandEnabled(false)
      if (isHeld) await next('loadstart')
    },
    async adopt(id, partition, bounds, question) {
      // The engine refuses the window once this event is collected.
      const request = takeNewWindow(question)
      if (!request) throw new Error('The window is no longer asked for')
      const { element } = await make(id, partition, bounds)
      request.window.attach(element)
    },
    retire: id => guests.get(id)?.retire(),
    remove(id) {
      guests.get(id)?.remove()
      guests.delete(id)
    },
    clear: async id => elementOf(id)?.clearData({ since: 0 }, ALL_DATA),
    clearCache: async id => elementOf(id)?.clearData({ since: 0 }, { cache: true }),

    show: id => guests.get(id)?.show(++topmost),
    hide: id => guests.get(id)?.hide(),
    keepDrawn: (id, isWanted) => guests.get(id)?.keepDrawn(isWanted),
    expectLoad: async id => guests.get(id)?.expectLoad(),
    makeInert: id => elementOf(id)?.setAttribute('inert', ''),
    setBounds: (id, bounds) => guests.get(id)?.setBounds(bounds),
    setBackground(id, color) {
      const element = elementOf(id)
      if (element) element.style.background = color
    },
    focus(id, asked = Number.POSITIVE_INFINITY) {
      // Nobody asks for it with a menu open but in ignorance of that.
      if (document.activeElement?.closest('[role="menu"]')) return
      if (keyboardHolder && isLater(interfaceFocused, asked)) return
      if (holdsPointer(elementOf(id)) || !claimKeyboard(id, asked)) return
      focusKeeper.letGo()
      giveKeyboardTo(id)
    },
    renewFocus(id) {
      const element = elementOf(id)
      if (element && document.activeElement === element) giveKeyboardAgain(element)
    },
    givenBy(id) {
      if (!given || given !== elementOf(id)) return undefined
      given = null
      const isMenu = lastInInterface instanceof Element && lastInInterface.closest('[role="menu"]')
      return isMenu ? 'menu' : 'other'
    },
    takeKeyboard(id, pressedAt) {
      const { element, isShown, cover } = guests.get(id) ?? {}
      const holder = document.activeElement
      if (given === element) given = null
      // The engine aims a press by what it drew last, which can be a page that the user has just left.
      if (element && isShown && !isOvertaken(pressedAt)) {
        claimKeyboard(id, pressedAt)
        focusKeeper.letGo()
        usersPlace.goTo(cover?.frame ?? element)
        // What a key before the press has opened can have taken the keyboard after it.
        if (!isPage(holder)) giveKeyboardTo(id)
      } else if (isPage(holder) && holder !== element) giveKeyboardAgain(holder)
      else focusKeeper.takeBack()
    },
    coverFocused(id) {
      const { cover, isShown } = guests.get(id) ?? {}
      const place = usersPlace.get()
      if (!cover || (isShown && place === cover.frame)) return
      // The window can believe that this frame still has it.
      if (isGuest(place) || place instanceof HTMLIFrameElement) giveKeyboardAgain(place)
      else place?.focus({ preventScroll: true })
      // Such as a dialog that has closed since.
      if (document.activeElement === cover.frame) loseKeyboard(cover.frame)
    },
    keyboardComes,
    keysHaveCome,
    loseKeyboard(id) {
      const element = elementOf(id)
      if (element && document.activeElement === element) loseKeyboard(element)
    },
    cover: (id, page) => guests.get(id)?.setCover(page, refuseQuestions),
    async lockPointer(id) {
      const guest = guests.get(id)
      if (!guest?.isShown) return false
      await lockPointer(guest.element, event => tell(id, event))
      return true
    },
    unlockPointer: id => unlockPointer(elementOf(id)),

    reload: id => elementOf(id)?.reload(),
    stop: id => elementOf(id)?.stop(),
    setZoom: (id, factor) => void guests.get(id)?.setZoom(factor),
    setMuted: (id, isMuted) => elementOf(id)?.setAudioMuted(isMuted),
    setRunsScripts: (id, runsScripts) => guests.get(id)?.setRunsScripts(runsScripts),
    async runNothing(id) {
      await elementOf(id)?.executeScript({ code: '0', runAt: 'document_start' })
    },
    async watchSandboxed(id, script) {
      const code = `{ const secret = '${id}'; ${script} }`
      const details = { code, allFrames: true, matchAboutBlank: true, runAt: 'document_start' }
      await elementOf(id)?.executeScript(details)
    },

    ...answers,
    toPng,
  }
}
