import { standInTitle } from '../../messages/tabs/pageEvents.ts'
import { ENTER } from '../../messages/windows/keys.ts'
import { swallow } from '../debug.ts'
import type { FromFrame } from '../inPage/wire.ts'
import { fromEngineAddress, namesReservedHost, toEngineAddress } from '../internalPages.ts'
import { dispatch } from '../router.ts'
import { isOwnKey, type ProgramsTyping, sumOfModifiers } from '../shared/heldKeys.ts'
import { takeEnter } from '../windows/realEnter.ts'
import { enterClosedRoot } from './closedRoot.ts'
import type { ContextMenuFacts } from './events.ts'
import { FirstElement } from './firstElement.ts'
import { FrameInUse } from './frameInUse.ts'
import type { FrameDocument } from './frames.ts'
import { callWindow, isFirstPage } from './guest.ts'
import type { LivePage } from './livePage.ts'
import type { Navigation } from './navigation.ts'
import type { PageView } from './pageView.ts'
import type { Questions } from './questions.ts'
import { typingInPages, usersPlaces } from './remote/typing.ts'

export interface ClickedPlace {
  document: FrameDocument
  facts: ContextMenuFacts
}

/** Of the key that leads back to the page, the top frame gets the way up, whichever frame the user is in. */
const isPress = (message: FromFrame) =>
  message.type === 'press' || (message.type === 'key' && message.input.type === 'keyDown')

const isUse = (message: FromFrame) =>
  isPress(message) && (message.type !== 'key' || /^(?:Enter| )$/.test(message.input.key))

/** A page that is busy by the time its menu opens or closes may notice it, rather than keep the user waiting. */
const BELIEF_LIMIT = 300

/** Makes the page's events of what the script in its frames reports. */
export class FrameMessages {
  readonly #page: PageView
  readonly #live: LivePage
  readonly #navigation: Navigation
  readonly #questions: Questions
  /** The frames that have the focus, by id. */
  readonly #focused = new Set<string>()
  /** How many make the page believe that it has the keyboard. */
  #feigners = 0
  /** Settles when the page has heard of them. */
  #belief: Promise<unknown> | undefined
  /** For each menu that is open or on its way. */
  readonly #menuEnds: (() => void)[] = []
  readonly #inUse: FrameInUse
  readonly firstElement: FirstElement
  /** What the last right-click was on. */
  menu: ClickedPlace | undefined
  /** When the user last pressed what can be a link or a button of the page, by `performance.now`. */
  usedAt = Number.NEGATIVE_INFINITY
  /** Whether the user has ever pressed anything there, or has work back that they had begun before. */
  hasBeenUsed = false
  /** When the last press was that the page has told of. */
  #toldPress = 0
  /** The input that the page gets now is the program's own. */
  isRemoteControlled = false
  /** What it types, for as long as that. */
  programsTyping: ProgramsTyping | undefined

  constructor(page: PageView, live: LivePage, navigation: Navigation, questions: Questions) {
    this.#page = page
    this.#live = live
    this.#navigation = navigation
    this.#questions = questions
    this.#inUse = new FrameInUse(live, this.#focused)
    this.firstElement = new FirstElement(page, live)
    live.frames.on('message', (message, document) => this.receive(message, document))
    // The first document of a new window is there before us, and its opener may have written it.
    const said = live.frames.takeSaid()
    if (live.isAdopted) for (const [message, document] of said) this.receive(message, document)
    live.frames.on('ended', frameId => {
      // One that a client has worked beside has told of no focus since.
      const isUsers = this.isFocusFeigned && this.#inUse.pressedIn?.frameId === frameId
      if (isUsers || this.#focused.has(frameId)) this.#passOnKeyboard().catch(swallow)
      this.#setFocus(frameId, false)
    })
  }

  get hasFocus(): boolean {
    return this.#focused.size > 0
  }

  /** A dead page has the keyboard no more, but does not say so. */
  loseFocus(): void {
    for (const frameId of this.#focused) this.#setFocus(frameId, false)
  }

  /** When the user last pressed a key or a button in the page, by `performance.now`. */
  get lastPress(): number {
    return this.#inUse.pressedAt
  }

  /** The frame for that, unless it has gone to another page since. */
  get lastPressedIn(): FrameDocument | undefined {
    const { pressedIn } = this.#inUse
    return pressedIn && this.#live.frames.byId(pressedIn.frameId) === pressedIn ? pressedIn : undefined
  }

  get isFocusFeigned(): boolean {
    return this.#feigners > 0
  }

  /** Gives the frame in use, once it has the keyboard that the interface gives back to the page right now. */
  keyboardReturns(): Promise<FrameDocument | undefined> {
    return this.#inUse.settled()
  }

  /** For what a menu does in the page. Gives the frame in use, once that has the keyboard again if it noticed the loss. */
  async afterMenu(): Promise<FrameDocument | undefined> {
    if (!this.isFocusFeigned) return this.#inUse.settled()
    await this.#tellMenuCloses()
    return this.#live.frames.main
  }

  /**
   * Makes the page believe that it has the keyboard. The result ends that, unless somebody else still wants it, and gives
   * whether the page has it for real.
   */
  feignFocus(): () => Promise<boolean> {
    if (this.#feigners++ === 0) this.#emulateFocus(true)
    return async () => {
      if (--this.#feigners > 0) return false
      this.#emulateFocus(false)
      const { frames, guest } = this.#live
      if (!frames.main || !(await this.readFocus(frames.main))) return false
      // Else the next press in the page would count as the return of the keyboard.
      await callWindow(guest.window, 'givenBy', guest.id).catch(swallow)
      return true
    }
  }

  /** In other browsers a page notices nothing of its menu. Settles when that may take the keyboard. */
  async setMenuOpen(isOpen: boolean): Promise<void> {
    if (!isOpen) {
      this.#menuEnds.shift()?.()
      return
    }
    // The engine returns the keyboard to the top frame: an inner one has to notice the loss to get it back.
    this.#menuEnds.push(this.menu?.document.isMainFrame ? this.#keepMainFocused() : () => {})
    await this.#belief
  }

  #keepMainFocused(): () => void {
    const { frames, guest } = this.#live
    const end = this.feignFocus()
    // A busy page can hear of the loss all the same, and select a field's whole text as it gets the focus back.
    if (frames.main) frames.send(frames.main, { type: 'restoreCaret' })
    return async () => {
      // The keyboard comes back among the page's input, which the end of the belief could overtake. No page sees this key.
      const lastInput = { type: 'char', isSystemKey: true } as const
      await guest.session.send('Input.dispatchKeyEvent', lastInput, BELIEF_LIMIT).catch(swallow)
      if (await end()) await this.#tellMenuCloses()
    }
  }

  async #tellMenuCloses(): Promise<void> {
    const { frames } = this.#live
    if (frames.main) await frames.ask(frames.main, { type: 'menuCloses' }).catch(swallow)
  }

  #emulateFocus(enabled: boolean): void {
    const { session } = this.#live.guest
    this.#belief = session
      .send('Emulation.setFocusEmulationEnabled', { enabled }, BELIEF_LIMIT)
      .catch(swallow)
  }

  /** Whether a frame has got the keyboard for real, while it was made to believe so or was not heard. */
  async readFocus(document: FrameDocument): Promise<boolean> {
    const hasFocus = await this.#live.frames.evaluate(document, 'document.hasFocus()').catch(swallow)
    if (!hasFocus || this.isFocusFeigned) return false
    if (!this.hasFocus) this.#setFocus(document.frameId, true)
    return true
  }

  /** A page that believes to have the keyboard all the time does not tell when it gets it. */
  async noticeFocus(): Promise<void> {
    const { frames, guest } = this.#live
    if (!this.isFocusFeigned) return
    const isHere = await callWindow(guest.window, 'hasKeyboard', guest.id).catch(swallow)
    if (isHere && frames.main) this.#setFocus(frames.main.frameId, true)
  }

  /** Nor when it loses it. */
  noticeLoss(): void {
    if (this.isFocusFeigned) this.loseFocus()
  }

  /** The user goes on in this page, and gets the keyboard back here from a program that borrows it. */
  noteUser(): void {
    const { document } = this.#inUse
    if (document) usersPlaces.set(this.#live.guest.window, { page: this.#live, document, inUse: this.#inUse })
  }

  async #handOn(text: string): Promise<void> {
    // A page's process must not be able to open an address as if the user had.
    if (text === ENTER && !(await takeEnter(this.#live.guest.window))) return
    this.#navigation.tellAtOnce('typed-ahead', text)
  }

  receive(message: FromFrame, document: FrameDocument): void {
    if (this.isRemoteControlled && this.#isPrograms(message)) return
    if (isPress(message)) {
      this.hasBeenUsed = true
      this.#inUse.onPress(document)
      this.noteUser()
      if (this.isFocusFeigned) this.#setFocus(document.frameId, true)
    }
    if (isUse(message)) this.usedAt = performance.now()
    const { tell } = this.#navigation
    switch (message.type) {
      case 'message':
        this.#dispatch(message, document)
        break
      case 'key':
        if (message.input.type === 'keyDown') {
          this.#toldPress = message.input.at
          typingInPages(this.#live.guest.window).noteKey()
        }
        // Only the frame that has the keyboard hears of it, and the wheel can turn over another.
        if (message.input.key === 'Control' && !message.input.isAutoRepeat)
          this.#page.setControlHeld(message.input.type === 'keyDown')
        this.#navigation.tellAtOnce('before-input-event', message.input)
        break
      case 'lastPress':
        if (message.input.at > this.#toldPress) this.receive({ type: 'key', input: message.input }, document)
        break
      case 'hasWorkBack':
        this.hasBeenUsed = true
        break
      case 'empty':
        this.firstElement.setAwaited(message.isEmpty)
        break
      case 'composition':
        typingInPages(this.#live.guest.window).noteComposition(message.isOpen)
        break
      case 'caretSet':
        typingInPages(this.#live.guest.window).noteCaret()
        break
      case 'typedAhead':
        this.#handOn(String(message.text))
        break
      case 'focus':
        if (!(message.hasFocus && this.isFocusFeigned)) this.#setFocus(document.frameId, message.hasFocus)
        if (!this.isRemoteControlled && !this.#isClients(message))
          this.#inUse.onFocus(document, message.hasFocus)
        break
      case 'press':
        this.#live.guest.command('takeKeyboard', Number(message.at))
        this.#navigation.tellAtOnce('input-event', {
          type: message.isTouch ? 'touchStart' : 'mouseDown',
          at: Number(message.at),
        })
        break
      case 'userActs':
        if (this.#live.guest.passedEntries.onUserActs()) this.#navigation.readHistorySoon()
        break
      case 'addsEntry':
        this.#live.guest.passedEntries.onPageAdds()
        break
      case 'dragStarts':
        this.#navigation.tellAtOnce('drag-started')
        break
      case 'title':
        // The engine's own error page is not shown, and the empty one that a guest starts on has no name to tell.
        if (this.#navigation.hasFailed || (!message.title && isFirstPage(document.url))) break
        tell('page-title-updated', message.title || standInTitle(document.url), message.title !== '')
        break
      case 'icons':
        tell('page-favicon-updated', message.icons.map(fromEngineAddress))
        break
      case 'themeColor':
        tell('did-change-theme-color', message.color)
        break
      case 'menu':
        this.#findMenu(message, document)
        break
      case 'otherApplication':
        this.#questions.ask('otherApplication', undefined, this.#page, message.url)
        break
    }
  }

  /**
   * The rest counts as the user's doing: it runs shortcuts, closes the address editor, chooses a pane. While a program
   * types, a page tells of no other key: one that comes all the same was pressed just before or after that.
   */
  #isPrograms(message: FromFrame): boolean {
    if (message.type === 'key') {
      const { input } = message
      return isOwnKey({ key: input.key, modifiers: sumOfModifiers(input) }, this.programsTyping)
    }
    return message.type === 'press' || (message.type === 'focus' && message.hasFocus)
  }

  /** The user neither returns with it nor goes to that frame. */
  #isClients({ hasFocus, isScripts }: Extract<FromFrame, { type: 'focus' }>): boolean {
    return hasFocus && (isScripts === true || (this.isFocusFeigned && !this.lastPressedIn))
  }

  async #dispatch(message: Extract<FromFrame, { type: 'message' }>, document: FrameDocument): Promise<void> {
    if (this.#navigation.isQuiet) return
    const name = String(message.name)
    const sender = {
      page: this.#page,
      frameId: document.number,
      frameURL: document.url,
      frameOrigin: String(message.origin),
    }
    try {
      await dispatch(document.isInternal ? 'internal' : 'content', name, message.data, sender)
    } catch (error) {
      console.warn(`"${name}" from ${document.url} failed:`, error instanceof Error ? error.message : error)
    }
  }

  /** The keys for a frame that is gone would go to the window, unless its page has chosen another place for them. */
  async #passOnKeyboard(): Promise<void> {
    const { frames, guest } = this.#live
    // One that only believes to have the keyboard can't get it by itself.
    if (this.isFocusFeigned) guest.command('renewFocus')
    else if (frames.main) await frames.evaluate(frames.main, 'document.hasFocus() || window.focus()')
  }

  #setFocus(frameId: string, hasFocus: boolean): void {
    const had = this.hasFocus
    if (hasFocus) this.#focused.add(frameId)
    else this.#focused.delete(frameId)
    if (had === this.hasFocus) return
    this.#live.guest.window.setGuestFocus(this.#page, this.hasFocus)
    if (!this.hasFocus) return
    this.firstElement.leaveKeyboard()
    this.#navigation.tell('focus')
  }

  async #findMenu(message: Extract<FromFrame, { type: 'menu' }>, document: FrameDocument): Promise<void> {
    const hasOther = message.mayHide && (await enterClosedRoot(document).catch(swallow))
    if (!hasOther) this.#openMenu(message, document)
  }

  /** Where a page is scaled, by a zoom, a device or its own viewport, only the place on the screen is sure. */
  #openMenu(
    { facts, screenX, screenY }: Extract<FromFrame, { type: 'menu' }>,
    document: FrameDocument,
  ): void {
    const { isMainFrame, number, url } = document
    const { bounds: window, contentSize } = this.#live.guest.window
    const border = (window.width - contentSize.width) / 2
    const { bounds: page, zoomFactor, inspector } = this.#page
    const scale = inspector.device?.scale ?? zoomFactor
    let place = { x: screenX - window.x - border, y: screenY - window.y - border }
    // The menu key tells none in a page that is shown as a device.
    if (place.x < page.x || place.y < page.y)
      place = { x: page.x + facts.x * scale, y: page.y + facts.y * scale }
    const inPage = { x: Math.round((place.x - page.x) / scale), y: Math.round((place.y - page.y) / scale) }
    // A web page that names a reserved host gets nothing out of it.
    const translate = namesReservedHost(toEngineAddress(url)) ? fromEngineAddress : String
    const linkURL = translate(facts.linkURL)
    this.menu = {
      document,
      facts: { ...facts, ...(!isMainFrame && inPage), linkURL, frameId: number, frameURL: url },
    }
    this.#navigation.tell('context-menu', this.menu.facts, place)
  }
}
