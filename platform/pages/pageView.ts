import { EventEmitter } from 'node:events'
import type { Json } from '../../messages/define.ts'
import type { EditCommand, FindOptions, NavigationHistory } from '../../messages/tabs/pages.ts'
import type { DocumentEnd } from '../../messages/viewers.ts'
import { swallow } from '../debug.ts'
import type { FindEnd } from '../inPage/find/index.ts'
import type { BoundKey, PageMemory, ToFrame } from '../inPage/wire.ts'
import type { Rectangle, Size } from '../inWindow/wire.ts'
import { evaluate, evaluateIsolated } from '../protocol/evaluate.ts'
import type { PageRequest } from '../requests.ts'
import type { NativeWindow } from '../windows/nativeWindow.ts'
import { capture, capturePreview } from './capture.ts'
import type { MakeLivePage, PageContext } from './context.ts'
import { clickDownloadLink, isMadeInPage, loadAsAttachment, withinHostOf } from './download.ts'
import { copyImage, edit } from './editing.ts'
import type { PageEvents } from './events.ts'
import { fence } from './fence.ts'
import { callWindow, type Guest, type GuestCall, isFirstPage } from './guest.ts'
import { entryOf } from './history.ts'
import { PageInspector } from './inspector.ts'
import { isPrivate, type LivePage } from './livePage.ts'
import { PageLoads } from './loads.ts'
import { type Memory, recallAtLoad, remember } from './memory.ts'
import type { Raise } from './navigation.ts'
import { PartitionData } from './partitionData.ts'
import { readDocument, type TakePiece } from './readDocument.ts'
import { PageRemote } from './remote/pageRemote.ts'
import { Residence, type Resident } from './residence.ts'
import { runInDocument } from './runInDocument.ts'
import { savePage } from './savePage.ts'
import { openSiteClient, type SiteClient } from './siteClient.ts'
import { leaveUnattended } from './unattended.ts'
import { interruptIfHung } from './unload.ts'

/** One frame of a tab's page, as the sender of a message. */
export interface FrameSender {
  page: PageView
  /** As in the page's events and `sendToFrame`. */
  frameId: number
  frameURL: string
  /** "null" for a sandboxed document and an error page, which wear a site's address without being the site. */
  frameOrigin: string
}

export interface PageOptions {
  /** "persist:name" keeps its cookies and storage on disk; any other name is private, and cleared after its last page. */
  partition: string
  /** Where the page lives until another window shows it. */
  window: NativeWindow
  bounds?: Rectangle
  /** Whether scripts of web pages run; the browser's own pages always do. */
  runsScripts?: boolean
  /** The page that asked for this one as a new window. */
  opener?: PageView
  /** The opener wants another document there than an empty one. */
  isAwaited?: boolean
  /** Keeps the page and its frames to these addresses: a link or redirect to any other does nothing. */
  mayLoad?(url: string): boolean
  /** The web address that it is sent to at once. Told beforehand, it brings that page sooner. */
  firstAddress?: string
  /** The user has yet to say what it is to show. Making it would hold up their first keys in a window that still loads. */
  canWait?: boolean
  /** For the program's eyes only: the page is drawn unseen, and whatever it asks for is refused. */
  isUnattended?: boolean
  /** The page gets no permissions, downloads, windows or other programs, and nobody is asked. */
  isConfined?: boolean
}

const FIRST_BOUNDS: Rectangle = { x: 0, y: 0, width: 1024, height: 768 }
/** The page may wait for the user before its script ends. */
const SCRIPT_LIMIT = 600_000
/** A page can take a moment over a click before it asks for what that is to bring. */
const COUNTS_AS_USE = 1000

let lastId = 0

/** Of the pages that have opened one another, the first. */
const rootOf = (page: PageView): PageView => (page.opener ? rootOf(page.opener) : page)

/**
 * A tab's page. It exists at once; what is asked of it early is done, in order, as soon as the engine has it. It
 * outlives its window and the engine: the next `attach` brings it back with its history.
 */
export class PageView extends EventEmitter<PageEvents> {
  /** Never given twice. */
  readonly id = ++lastId
  readonly partition: string
  readonly isUnattended: boolean
  readonly isConfined: boolean
  readonly opener: PageView | undefined
  readonly inspector = new PageInspector()
  readonly remote = new PageRemote(
    () => this.#residence.page,
    () => this.#residence.running,
    this.inspector,
    () => this.#zoom,
  )
  readonly partitionData = new PartitionData(async () => (await this.#residence.page).guest)
  readonly #context: PageContext
  readonly #residence: Residence
  readonly #loads: PageLoads
  readonly #standing = new Map<string, ToFrame>()
  #shownIn: NativeWindow | undefined
  #bounds: Rectangle
  #background = ''
  #isMuted = false
  #runsScripts: boolean
  /** A load must not overtake the change. */
  #scriptsSet: Promise<void> | undefined
  #zoom = 1
  #title = ''
  #isDestroyed = false

  /** `make` gives the page of the engine that it starts with; without it a new one is made. */
  constructor(
    context: PageContext,
    {
      partition,
      window,
      bounds = FIRST_BOUNDS,
      runsScripts = true,
      opener,
      isAwaited = false,
      isUnattended = false,
      isConfined = false,
      mayLoad,
      firstAddress,
      canWait = false,
    }: PageOptions,
    make?: MakeLivePage,
  ) {
    super()
    this.#context = context
    this.partition = partition
    this.isUnattended = isUnattended
    this.isConfined = isConfined
    this.opener = opener
    this.#bounds = bounds
    this.#runsScripts = runsScripts
    this.on('page-title-updated', title => {
      this.#title = title
    })
    const resident = {
      page: this,
      bounds: () => this.#bounds,
      standing: this.#standing,
      firstAddress,
      canWait,
      raise: this.emit.bind(this) as Raise,
      dress: live => {
        const { guest, frames } = live
        if (isUnattended) leaveUnattended(live)
        if (mayLoad) fence(context, guest, mayLoad)
        for (const [name, message] of this.#standing) frames.tellAll(name, message, true)
        this.inspector.attend(live)
        this.#dress(guest)
      },
      onLost: () => {
        this.#shownIn = undefined
      },
    } satisfies Resident
    this.#residence = new Residence(context, resident, window)
    this.#loads = new PageLoads(context, this, this.#residence, firstAddress !== undefined)
    if (isAwaited) this.#loads.awaitFirstDocument()
    this.#residence.open(make && (() => make(this.#standing)))
  }

  get isPrivate(): boolean {
    return isPrivate(this.partition)
  }

  get isDestroyed(): boolean {
    return this.#isDestroyed
  }

  /** The window that shows the page now. */
  get window(): NativeWindow | undefined {
    return this.#shownIn
  }

  /** Also while it is hidden there: it ends with that window. */
  isIn(window: NativeWindow): boolean {
    return this.#residence.isIn(window)
  }

  get bounds(): Rectangle {
    return this.#bounds
  }

  get runsScripts(): boolean {
    return this.#runsScripts
  }

  /** Settles when the engine has the page with all that was set for it. */
  async whenReady(): Promise<void> {
    await this.#residence.page
    await this.#scriptsSet
  }

  /** Shows the page above the window's other pages. Nothing changes when it is there already. */
  attach(window: NativeWindow): void {
    if (this.#isDestroyed || this.#shownIn === window) return
    this.#shownIn = window
    this.settleIn(window)
    this.#command('show')
    this.emit('shown')
  }

  /** Has the page live in this window, hidden until it is attached. The window that it lived in may have closed. */
  settleIn(window: NativeWindow): void {
    this.#context.welcome(window)
    if (!this.#residence.isIn(window)) this.#residence.moveTo(window)
  }

  /** For the layer: leaves a document behind that hangs, for a new page of the engine's with this history. */
  async renew(history: NavigationHistory): Promise<void> {
    const asked = Date.now()
    const { guest } = await this.#residence.page
    const hasKeyboard = await callWindow(guest.window, 'hasKeyboard', guest.id)
    this.#loads.awaitFirstDocument()
    this.#residence
      .renew(history)
      .then(() => this.#freeRelatives())
      .catch(swallow)
    if (this.#shownIn) await this.#command('show')
    if (hasKeyboard) await this.focus(asked)
  }

  /** What hangs in a page that is gone still holds up those that it was tied to: they share its process. */
  async #freeRelatives(): Promise<void> {
    const root = rootOf(this)
    const pages = new Set([...this.#context.owners.values()].map(({ page }) => page))
    const relatives = [...pages].filter(page => page !== this && rootOf(page) === root)
    // They may be at work themselves.
    await Promise.all(
      relatives.map(({ live }) => live && interruptIfHung(live.guest.session, async () => true)),
    )
  }

  /** Hides the page, which lives on. */
  detach(): void {
    if (!this.#shownIn) return
    this.#shownIn = undefined
    this.#command('hide')
    this.#residence.running?.messages.noticeLoss()
    this.emit('hidden')
  }

  /** In pixels of the window's content; kept while the page is hidden. */
  setBounds(bounds: Rectangle): void {
    this.#bounds = bounds
    this.#command('setBounds', bounds)
  }

  /** Seen until the page has painted, and behind pages without a colour of their own. */
  setBackground(color: string): void {
    this.#background = color
    this.#command('setBackground', color)
  }

  /** Ends the page without asking it. Later calls fail softly. */
  close(): void {
    if (this.#isDestroyed) return
    this.#isDestroyed = true
    this.#shownIn = undefined
    this.#residence.end()
    this.emit('destroyed')
    this.removeAllListeners()
  }

  /** The address shown; empty before the first load. */
  get url(): string {
    const { history, running } = this.#residence
    const shown = running?.frames.main?.url
    if (shown === undefined || isFirstPage(shown)) return history.entries[history.activeIndex]?.url ?? ''
    return entryOf(shown, history)?.url ?? shown
  }

  get title(): string {
    return this.#title
  }

  /** Of the document shown, in lower case: "image/png". */
  get contentType(): string {
    return this.live?.frames.main?.contentType ?? ''
  }

  /** The number of the document shown, as `frameId` of its messages; the next document has another. */
  get documentId(): number | undefined {
    return this.live?.frames.main?.number
  }

  /** The engine's page at this moment, for the layer's own services. */
  get live(): LivePage | undefined {
    return this.#residence.running
  }

  isLoading(): boolean {
    return this.#loads.isLoading
  }

  /**
   * Whether what the page asks for now is the user's doing: they have just entered the address, or used the page or the
   * one that has opened it for that.
   */
  get isInUse(): boolean {
    const usedAt = this.#residence.running?.messages.usedAt ?? Number.NEGATIVE_INFINITY
    const isForOpener = this.url === '' && this.opener?.isInUse === true
    const isSentInFront = this.#shownIn !== undefined && this.#loads.isSent
    return performance.now() - usedAt < COUNTS_AS_USE || isForOpener || isSentInFront
  }

  /** Keeps what a new load would lose, such as a text that the user has typed. The result gives it to the next load. */
  async keepForReturn(): Promise<() => void> {
    const memory = await remember(await this.#residence.page)
    return () => {
      const { running } = this.#residence
      if (memory && running) recallAtLoad(running, memory)
    }
  }

  /** Whether the page would ask the user before it is left; nothing if it is too busy to say so within `limit` ms. */
  async wouldAsk(limit?: number): Promise<boolean | undefined> {
    const { running } = this.#residence
    return running ? running.departure.wouldAsk(limit) : false
  }

  /** Whether the user has ever pressed anything there, or has work back that they had begun before. */
  get hasBeenUsed(): boolean {
    return this.#residence.running?.messages.hasBeenUsed ?? false
  }

  /**
   * Whether the user gives up the unsaved work that another window can't take over, or the text that they have written;
   * `onAsk` tells that they are asked.
   */
  async mayMove(onAsk: () => void, losesText: () => Promise<boolean>): Promise<boolean> {
    return (await this.#residence.running?.departure.isAllowedToMove(onAsk, losesText)) ?? true
  }

  /**
   * Loads an address as it stands. A failure is told by "did-fail-load". Scripts are not addresses. With `isGuess` a site
   * that does not speak HTTPS is asked over HTTP. `memory` is of an earlier load.
   */
  load(url: string, isGuess = false, memory?: PageMemory): Promise<void> {
    const { isOpen } = this.#residence
    if (memory && isOpen) this.#residence.page.then(page => recallAtLoad(page, memory)).catch(swallow)
    return this.#loads.load(url, isGuess)
  }

  /** For the layer: where a request for the page's document goes on that has failed. */
  goOnOverHttp(request: PageRequest, reason: string): string | undefined {
    return this.#loads.goOnOverHttp(request, reason)
  }

  /** Loads an address in place of one that could not be had. What comes after that one stays in the history. */
  showInstead(url: string): Promise<void> {
    return this.#loads.loadInstead(url)
  }

  reload(): Promise<void> {
    return this.#loads.reload()
  }

  reloadIgnoringCache(): Promise<void> {
    return this.#loads.reloadIgnoringCache()
  }

  stop(): Promise<void> {
    return this.#loads.stop()
  }

  /** Keeps the page that is there, in place of an address that is on its way. */
  stay(): Promise<void> {
    return this.#loads.stay()
  }

  /** As of the last navigation, without asking the engine. */
  get history(): NavigationHistory {
    return this.#residence.history
  }

  getNavigationHistory(): Promise<NavigationHistory> {
    return this.#loads.getNavigationHistory()
  }

  /**
   * Puts a saved history into a page that has none yet and loads its active entry, which gets back what was written there.
   * `isGuess` as in `load`.
   */
  restoreHistory(history: NavigationHistory, isGuess = false, memory?: Memory | PageMemory): Promise<void> {
    return this.#loads.restoreHistory(history, isGuess, memory)
  }

  /** What the page holds and a new load would lose. It can be asked just before its end. */
  async remember(): Memory {
    const { running, memory } = this.#residence
    if (!running) return memory
    // An address alone would bring the form again, and not what it was answered with.
    return running.departure.sentForms.hasAnswer ? undefined : remember(running)
  }

  /** Nothing happens when there is no such entry. */
  goToOffset(offset: number): Promise<void> {
    return this.#loads.goToOffset(offset)
  }

  /** Gives the page the keyboard. One that still has to be made may find that the user has gone elsewhere by then. */
  async focus(asked = Date.now()): Promise<void> {
    await this.#residence.page.catch(swallow)
    if (this.#loads.firstDocument) await this.#leaveKeyboard(this.#loads.firstDocument)
    // Once the next page has answered, the one before hears the browser's keys, and tells only of the last, as it goes.
    else await this.#loads.whenThere()
    const firstElement = this.#residence.running?.messages.firstElement.awaited
    if (firstElement) await this.#leaveKeyboard(firstElement)
    if (!this.#shownIn) return
    const { messages } = this.#residence.running ?? {}
    messages?.noteUser()
    await this.#command('focus', asked)
    await messages?.noticeFocus()
  }

  /** Until then nothing in the page might hear the browser's keys. */
  async #leaveKeyboard(until: Promise<void>): Promise<void> {
    await this.#shownIn?.focusInterface()
    await until
  }

  /** To be told when the user goes to another native window, or comes to this page's. */
  followWindow(isInFront: boolean): void {
    const { messages } = this.#residence.running ?? {}
    if (isInFront) messages?.noticeFocus()
    else messages?.noticeLoss()
  }

  isFocused(): boolean {
    return this.#residence.running?.messages.hasFocus ?? false
  }

  /** Runs in the page's own world, in its top frame; fails with what the script throws. */
  async executeJavaScript(code: string, hasUserGesture = false): Promise<unknown> {
    const { guest } = await this.#residence.page
    return evaluate(guest.session, { expression: code, userGesture: hasUserGesture }, SCRIPT_LIMIT)
  }

  /** What covers the page in its tab is printed in its place. */
  async print(): Promise<void> {
    const [cover] = await this.#context.questions.ask('coverDocuments', [], this)
    const { session } = cover ?? (await this.#residence.page).guest
    await evaluate(session, { expression: 'print()' }, SCRIPT_LIMIT)
  }

  /** In the page's own world, and only in the document that it shows now. Tells nothing of how the code ends. */
  async runInThisDocument(code: string): Promise<void> {
    const frames = this.live?.frames
    if (frames?.main) await runInDocument(frames, frames.main, code)
  }

  /** Sees the same document, hidden from the page's scripts and from those of other worlds. */
  async executeJavaScriptInIsolatedWorld(world: number, code: string): Promise<unknown> {
    const { session, targetId: frameId } = (await this.#residence.page).guest
    return evaluateIsolated(session, { frameId, worldName: `corvella-${world}` }, { expression: code })
  }

  /** To the content script of the top frame. */
  async send(name: string, data?: unknown): Promise<void> {
    const { frames } = await this.#residence.page
    if (frames.main) frames.send(frames.main, { type: 'message', name, data })
  }

  /** Dropped when the page or the frame is gone, or shows another document. */
  async sendToFrame(frameId: number, name: string, data?: unknown): Promise<void> {
    const running = await this.#residence.page.catch(swallow)
    const document = running?.frames.byNumber(frameId)
    if (document) running?.frames.sendPrivately(document, { type: 'message', name, data })
  }

  /** Tells the content scripts of all frames, and unless it is false those of each new document, before the page's own. */
  setFrameFlag(name: string, value: Json): void {
    this.#tellAll(name, { type: 'message', name, data: value }, value !== false)
  }

  /** The presses that are the program's in this page, in place of those that it has in all others. */
  setBoundKeys(keys: readonly BoundKey[]): void {
    this.#tellAll('boundKeys', { type: 'boundKeys', keys }, true)
  }

  /** Answered when the page hands on no more of it. */
  async returnTypedAhead(): Promise<void> {
    const { frames } = await this.#residence.page
    await frames.askAll({ type: 'returnTypedAhead' })
  }

  /** Puts a question to the content scripts of all frames. One that can't answer gives nothing. */
  async askFrames(name: string, limit?: number): Promise<unknown[]> {
    const { frames } = await this.#residence.page
    return frames.askAll({ type: 'question', name }, limit)
  }

  get holdsText(): boolean {
    return (this.#residence.memory?.written.length ?? 0) > 0
  }

  /** The same text with a direction goes on to the next match. Raises "found-in-page". */
  async findInPage(text: string, options?: FindOptions): Promise<void> {
    const { find, navigation } = await this.#residence.page
    const found = await find.find(text, options)
    if (found) navigation.tell('found-in-page', found)
  }

  async stopFindInPage(action: FindEnd): Promise<void> {
    const { find, messages } = await this.#residence.page
    const left = await find.end(action)
    if (!left) return
    // The engine gives the keyboard back to the frame that had it before the search.
    const inUse = await messages.keyboardReturns()
    if (inUse !== left || !left.isMainFrame) await find.takeFocus(left)
  }

  /** As long as its menu has the keyboard, the page believes to have it. */
  async setMenuOpen(isOpen: boolean): Promise<void> {
    await this.#residence.running?.messages.setMenuOpen(isOpen)
  }

  /** In the field or selection that has the page's focus. */
  async edit(command: EditCommand): Promise<void> {
    await edit(await this.#residence.page, command)
  }

  /** Copies the picture that was right-clicked there. */
  async copyImageAt(x: number, y: number): Promise<void> {
    const { guest, messages } = await this.#residence.page
    const { menu } = messages
    if (!menu || menu.facts.x !== x || menu.facts.y !== y || menu.facts.mediaType !== 'image') return
    await copyImage(guest, menu.document, menu.facts.srcURL)
  }

  /** Puts a word in place of the one that was right-clicked. */
  async replaceMisspelling(word: string): Promise<void> {
    const { frames, messages } = await this.#residence.page
    // The caret comes back first: it has to end up behind the new word.
    await messages.afterMenu()
    if (messages.menu) await frames.ask(messages.menu.document, { type: 'replaceWord', word })
  }

  /** Downloads with the page's cookies; the page stays as it is. Fails with a sentence when there is no file. */
  async downloadURL(url: string, staysOnHost = false): Promise<void> {
    const mayFollow = staysOnHost ? withinHostOf(url) : undefined
    if (isMadeInPage(url)) await clickDownloadLink((await this.#residence.page).guest, url)
    else await this.#context.withHiddenPage(this.partition, page => page.loadAsDownload(url, mayFollow))
  }

  /** For a hidden page, which is good for nothing else afterwards. */
  async loadAsDownload(url: string, mayFollow?: (url: string) => boolean): Promise<void> {
    await loadAsAttachment((await this.#residence.page).guest, url, mayFollow)
  }

  /** Likewise for a hidden page. Hands over what lies at an address, in place of showing it. */
  async readDocument(url: string, take: TakePiece, staysOnHost: boolean): Promise<DocumentEnd> {
    const { guest } = await this.#residence.page
    return readDocument(guest, url, take, staysOnHost)
  }

  /** For a hidden page, which is good for nothing else afterwards: requests as the site's own scripts make them. */
  async openSite(origin: string): Promise<SiteClient> {
    return openSiteClient((await this.#residence.page).guest, origin)
  }

  /** Writes the page with its resources as one HTML file. */
  async savePage(path: string): Promise<void> {
    await savePage((await this.#residence.page).guest, path)
  }

  /** A picture of the visible part as a PNG data address; nothing when the page is not drawn. */
  async capture(): Promise<string | undefined> {
    if (!this.#shownIn) return undefined
    return capture((await this.#residence.page).guest, { device: this.inspector.device })
  }

  /** A small one, as a data address, that fits into a size. */
  async capturePreview(size: Size): Promise<string | undefined> {
    return this.#shownIn && capturePreview((await this.#residence.page).guest, size)
  }

  async toggleDevTools(): Promise<void> {
    await (await this.#residence.page).devTools.toggle()
  }

  isDevToolsOpened(): boolean {
    return this.#residence.running?.devTools.isOpen ?? false
  }

  async inspectElement(x: number, y: number): Promise<void> {
    await (await this.#residence.page).devTools.inspect(x, y)
  }

  get isAudioMuted(): boolean {
    return this.#isMuted
  }

  setAudioMuted(isMuted: boolean): void {
    this.#isMuted = isMuted
    this.#command('setMuted', isMuted)
  }

  /** Takes effect with the next load. */
  setRunsScripts(runsScripts: boolean): void {
    if (runsScripts === this.#runsScripts) return
    this.#runsScripts = runsScripts
    this.#scriptsSet = this.#command('setRunsScripts', runsScripts)
  }

  /** 1 is 100 %. */
  get zoomFactor(): number {
    return this.#zoom
  }

  set zoomFactor(factor: number) {
    this.#zoom = factor
    this.#command('setZoom', factor)
  }

  /** The window is about to close. What a new load would lose is kept for the next one that shows the page. */
  async leave(window: NativeWindow, mayComeBack: boolean): Promise<void> {
    if (this.#residence.isIn(window)) await this.#residence.leave(mayComeBack)
  }

  /** The Control key went down or up where some frames of the page don't hear of it. */
  setControlHeld(isHeld: boolean): void {
    const frames = this.#residence.running?.frames
    for (const document of frames?.all() ?? []) frames?.send(document, { type: 'control', isHeld })
  }

  async #tellAll(name: string, message: ToFrame, isStanding: boolean): Promise<void> {
    if (isStanding) this.#standing.set(name, message)
    else this.#standing.delete(name)
    const running = await this.#residence.page.catch(swallow)
    running?.frames.tellAll(name, message, isStanding)
  }

  #dress(guest: Guest): void {
    guest.command('setBounds', this.#bounds)
    if (this.#background) guest.command('setBackground', this.#background)
    if (this.#isMuted) guest.command('setMuted', true)
    if (!this.#runsScripts) this.#scriptsSet = guest.command('setRunsScripts', false)
  }

  #command: GuestCall = async (name, ...args) => {
    const page = await this.#residence.page.catch(swallow)
    await page?.guest.command(name, ...args)
  }
}
