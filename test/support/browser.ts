import { execFileSync, spawn } from 'node:child_process'
import { randomInt } from 'node:crypto'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import WebSocket from 'ws'
import { removeFolder } from '../../main/util/removeFolder.ts'
import type { Json } from '../../messages/define.ts'
import { rememberScreen } from './evidence.ts'
import {
  clickMouse,
  dragBetween,
  middleOfElement,
  movePointerInto,
  type Point,
  pointAt,
  xdotool,
} from './pointer.ts'
import { screenshot } from './screen.ts'
import { keepTrying, nextEvent, within } from './wait.ts'

export { keepTrying, xdotool }

/** The running program as its user meets it: keys and clicks go through the display. */
export interface Browser {
  /** Gives the value of an expression in the window's interface page. */
  evaluate<Value>(expression: string): Promise<Value>
  /** Waits until an expression in the interface page is true. */
  until(expression: string): Promise<void>
  type(text: string): void
  /** Presses keys by their X names, such as "ctrl+a". */
  press(...keys: string[]): void
  /** Clicks the middle of the first element that a selector finds; buttons count from the left. */
  click(selector: string, button?: 1 | 2 | 3): Promise<void>
  /** Moves from one element to another with the button held. In a few steps it jumps, as a quick hand does. */
  drag(from: string, to: string, steps?: number): Promise<void>
  /** Drops a file of this computer on an element, as from a file manager. */
  dropFile(path: string, selector: string): Promise<void>
  /** Waits for a page of the window, by the end of its address and, where twins may be open, what is true in it. */
  findPage(addressEnd: string, isWanted?: string): Promise<TabPage>
  /** Waits for an extension's worker, or for one of its pages wherever it is shown, by a part of its address. */
  findInExtension(addressPart: string): Promise<Pick<TabPage, 'evaluate' | 'until' | 'command'>>
  /** Waits for a frame from another site than its page, by the end of its address. */
  findFrame(addressEnd: string): ReturnType<Browser['findInExtension']>
  /** Saves the whole display as a PNG file. */
  screenshot(path: string): Promise<void>
  /** The profile's folder. */
  readonly userDataPath: string
  readonly processId: number | undefined
  /** Starts the program once more with the same profile; settles with its exit code when it has ended. */
  launchAgain(...args: string[]): Promise<number | null>
  /** Waits for the interface of another window, one in which an expression is true. */
  findWindow(isWanted?: string): ReturnType<typeof findWindowAt>
  /** Ends the program, only its engine, or only the first window's page, at once and without a warning. */
  kill(what: 'program' | 'engine' | 'window'): Promise<void>
  /** How many windows the engine shows, ours and any stray ones. */
  countWindows(): Promise<number>
  close(): Promise<void>
}

/** The interface of one window. */
export type BrowserWindow = Pick<Browser, 'evaluate' | 'until' | 'click'>

interface Mortal {
  /** Ends the page's process as a fault in it would. */
  crash(): void
}

/** A page as it is seen in its tab. */
export interface TabPage extends BrowserWindow, Mortal {
  /** Moves the pointer to an element. */
  hover(selector: string): Promise<void>
  /** Turns the wheel by notches over an element, up when negative, with a key held. */
  wheel(selector: string, notches: number, key: string): Promise<void>
  command: Page['command']
}

/** A test's computer has no keyring, and the notice of it would come in between. */
export const NO_WARNING = { keyringWarningShown: true }

export interface BrowserOptions {
  /** The profile; a new one when absent. */
  userDataPath?: string
  settings?: Record<string, Json>
  environment?: NodeJS.ProcessEnv
  args?: string[]
  /** Another build of the main process. */
  program?: string
  /** True in the interface as soon as the window is ready; without it the window takes an address. */
  isReady?: string
}

/** From below the ports that the system gives out: one of those could be another server's before it is used. */
export async function freePort(): Promise<number> {
  const port = randomInt(11_000, 32_000)
  const server = createServer().listen(port, '127.0.0.1')
  try {
    await once(server, 'listening')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EADDRINUSE') return freePort()
    throw error
  }
  await once(server.close(), 'close')
  return port
}

interface Target {
  type: string
  url: string
  webSocketDebuggerUrl: string
}

async function listTargets(port: number): Promise<Target[]> {
  const answer = await fetch(`http://127.0.0.1:${port}/json/list`)
  return (await answer.json()) as Target[]
}

export async function findTarget(
  port: number,
  isWanted: (target: Target) => boolean,
): Promise<string | undefined> {
  return (await listTargets(port)).find(isWanted)?.webSocketDebuggerUrl
}

interface Page {
  evaluate: Browser['evaluate']
  /** Sends a command of the engine's own protocol. */
  command(method: string, params: object): Promise<unknown>
  close(): void
}

interface Evaluation {
  result: { value: unknown }
  exceptionDetails?: { exception?: { description?: string } }
}

interface Answer {
  id?: number
  result?: unknown
  error?: { message: string }
}

export async function connectTo(address: string): Promise<Page> {
  const waiting = new Map<number | undefined, (answer: Answer) => void>()
  let lastId = 0
  const socket = new WebSocket(address, { perMessageDeflate: false })
  await nextEvent(socket, 'open')
  socket.on('message', data => {
    const answer = JSON.parse(String(data)) as Answer
    waiting.get(answer.id)?.(answer)
  })
  // "close" follows every error.
  socket.on('error', () => {})
  socket.on('close', () => {
    for (const settle of waiting.values()) settle({ error: { message: 'The page is gone' } })
  })

  async function command(method: string, params: object): Promise<unknown> {
    const id = ++lastId
    const what = `${method} ${JSON.stringify(params)}`
    const answer = new Promise<Answer>(resolve => {
      waiting.set(id, resolve)
      socket.send(JSON.stringify({ id, method, params }), error => error && resolve({ error }))
    })
    const { result, error } = await within(`an answer to ${what}`, answer).finally(() => waiting.delete(id))
    if (error) throw new Error(`${error.message}: ${what}`)
    return result
  }

  return {
    close: () => socket.terminate(),
    command,
    async evaluate<Value>(expression: string) {
      const params = { expression, awaitPromise: true, returnByValue: true }
      const { result, exceptionDetails } = (await command('Runtime.evaluate', params)) as Evaluation
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description)
      return result.value as Value
    },
  }
}

const untilTrue = (evaluate: Browser['evaluate']) => (expression: string) =>
  keepTrying(expression, () => evaluate<unknown>(expression)).then(() => {})

/** Around the page of a window that is not maximised. */
const BORDER = '(outerWidth - innerWidth) / 2'

/** A crashed page does not answer. */
const crash = ({ command }: Page) => void command('Page.crash', {}).catch(() => {})

/** The page in a tab, whose place on the screen only the interface knows. */
function tabPage(port: number, page: Page, inWindow: Browser['evaluate']): TabPage {
  const { evaluate, command } = page
  const until = untilTrue(evaluate)

  const moveTo = (selector: string) =>
    pointAt(page, selector, async ({ x, y }) => {
      const zoom = await evaluate<number>('devicePixelRatio')
      const corner = await keepTrying('a page is shown', () =>
        inWindow<Point>(`(() => {
          const pages = [...document.querySelectorAll('controlledframe')]
          const { left, top } = pages.find(page => page.style.visibility !== 'hidden').getBoundingClientRect()
          return { x: screenX + ${BORDER} + left, y: screenY + ${BORDER} + top }
        })()`),
      )
      return { x: corner.x + x * zoom, y: corner.y + y * zoom }
    })

  async function moveIntoFrame(selector: string, place: Point): Promise<void> {
    const address = await evaluate<string | undefined>(
      `document.querySelector(${JSON.stringify(selector)})?.src`,
    )
    // One from the page's own site has no target of its own, and needs none.
    const target =
      address && (await findTarget(port, ({ type, url }) => type === 'iframe' && url === address))
    if (!target) return
    const frame = await connectTo(target)
    await movePointerInto(frame.evaluate, place).finally(frame.close)
  }

  return {
    evaluate,
    until,
    command,
    async hover(selector) {
      await moveTo(selector)
    },
    async click(selector, button = 1) {
      const place = await moveTo(selector)
      await moveIntoFrame(selector, place)
      clickMouse(button)
    },
    async wheel(selector, notches, key) {
      await moveTo(selector)
      const turns = Array.from({ length: Math.abs(notches) }, () => [
        'click',
        notches < 0 ? 4 : 5,
        'sleep',
        0.1,
      ])
      xdotool('keydown', key, 'sleep', 0.3, ...turns.flat(), 'keyup', key)
    },
    crash: () => crash(page),
  }
}

/** From a place in a window's page to that on the screen. */
export const fromWindow =
  ({ evaluate }: Pick<Page, 'evaluate'>) =>
  ({ x, y }: Point) =>
    evaluate<Point>(`({ x: screenX + ${BORDER} + ${x}, y: screenY + ${BORDER} + ${y} })`)

const clickIn =
  (page: Page): Browser['click'] =>
  async (selector, button = 1) => {
    await pointAt(page, selector, fromWindow(page))
    clickMouse(button)
  }

/** Connects to the first of such targets that is the wanted one. */
async function connectToFirst(
  port: number,
  isCandidate: (target: Target) => boolean,
  isWanted: (page: Page) => Promise<boolean>,
): Promise<Page | undefined> {
  for (const { webSocketDebuggerUrl } of (await listTargets(port)).filter(isCandidate)) {
    const page = await connectTo(webSocketDebuggerUrl)
    if (await isWanted(page)) return page
    page.close()
  }
  return undefined
}

/**
 * The engine names a tab's address while its first, empty page is still there, where keys and clicks are lost. A page
 * that hangs or asks something does not answer, and is there.
 */
const isThere = (page: Page): Promise<boolean> =>
  Promise.race([page.evaluate<boolean>(`location.protocol !== 'about:'`), sleep(1000, true)])

const pageFinder =
  (port: number, inWindow: Browser['evaluate']): Browser['findPage'] =>
  async (addressEnd, isWanted) => {
    const isNamed = ({ type, url }: Target) => type === 'webview' && url.endsWith(addressEnd)
    const found = await keepTrying(`a page ${addressEnd} where ${isWanted ?? 'anything'}`, () =>
      connectToFirst(port, isNamed, page => (isWanted ? page.evaluate(isWanted) : isThere(page))),
    )
    return tabPage(port, found, inWindow)
  }

/** Waits for the page of a window of the browser on this port, one in which an expression is true. */
export async function findWindowAt(
  port: number,
  isWanted = 'true',
): Promise<BrowserWindow & Mortal & Pick<Browser, 'findPage'>> {
  const isWindow = ({ type }: Target) => type === 'app'
  const other = await keepTrying(`a window where ${isWanted}`, () =>
    connectToFirst(port, isWindow, page => page.evaluate(isWanted)),
  )
  const { evaluate } = other
  return {
    ...other,
    until: untilTrue(evaluate),
    click: clickIn(other),
    findPage: pageFinder(port, evaluate),
    crash: () => crash(other),
  }
}

/** The first keys after a window has the focus can still be lost on their way through the engine. */
export async function untilKeysArrive(evaluate: Browser['evaluate']): Promise<void> {
  await evaluate(
    `addEventListener('keydown', () => { window.takesKeys = true }, { capture: true, once: true })`,
  )
  await keepTrying('a window that takes keys', () => {
    xdotool('key', 'Shift_L')
    return evaluate<boolean>('window.takesKeys === true')
  })
}

/** Starts the built program with one window and waits until it takes keys. */
export async function startBrowser(options: BrowserOptions = {}): Promise<Browser> {
  const userDataPath = options.userDataPath ?? mkdtempSync(join(tmpdir(), 'corvella-browser-'))
  mkdirSync(userDataPath, { recursive: true })
  const settingsFile = join(userDataPath, 'settings.json')
  if (options.settings || !existsSync(settingsFile)) {
    writeFileSync(settingsFile, JSON.stringify({ ...NO_WARNING, ...options.settings }))
  }

  const port = await freePort()
  function launch(args: string[] = []) {
    const child = spawn(process.execPath, [options.program ?? 'dist/main.js', ...args], {
      env: {
        ...process.env,
        CORVELLA_CLAUDE_PATH: undefined,
        CORVELLA_TEST_CLAUDE_ROOT: userDataPath,
        ...options.environment,
        CORVELLA_USER_DATA: userDataPath,
        CORVELLA_PLAYWRIGHT_PORT: String(port),
      },
      stdio: ['ignore', 'pipe', 'pipe'],
    })
    for (const stream of [child.stdout, child.stderr]) stream.on('data', text => process.stderr.write(text))
    return child
  }
  const program = launch(options.args)
  const exit = once(program, 'exit')
  const ended = () => within('the end of the program', exit)
  const findInterface = () => findTarget(port, ({ type }) => type === 'app')
  const page = await keepTrying('a window', findInterface)
    .then(connectTo)
    .catch(error => {
      program.kill('SIGKILL')
      throw error
    })
  const { evaluate } = page
  const until = untilTrue(evaluate)
  if (options.isReady) await until(options.isReady)
  else {
    await until(`document.activeElement?.id === 'tab-editor-input' && document.hasFocus()`)
    await untilKeysArrive(evaluate)
  }

  async function findOther(what: string, isWanted: (target: Target) => boolean) {
    const found = await connectTo(await keepTrying(what, () => findTarget(port, isWanted)))
    return { ...found, until: untilTrue(found.evaluate) }
  }

  return {
    evaluate,
    until,
    type: text => xdotool('type', '--delay', 20, '--', text),
    press: (...keys) => xdotool('key', '--delay', 20, ...keys),
    click: clickIn(page),
    async drag(from, to, steps) {
      const start = await pointAt(page, from, fromWindow(page))
      const end = await middleOfElement(page, to).then(fromWindow(page))
      await dragBetween(page, start, end, steps)
    },
    async dropFile(path, selector) {
      await pointAt(page, selector, fromWindow(page))
      const point = await middleOfElement(page, selector)
      const data = { items: [], files: [path], dragOperationsMask: 1 }
      for (const type of ['dragEnter', 'dragOver', 'drop']) {
        await page.command('Input.dispatchDragEvent', { type, ...point, data })
      }
    },
    findPage: pageFinder(port, evaluate),
    findInExtension: part =>
      findOther(
        part,
        ({ url }) => /^(chrome-extension:|https:\/\/[a-p]{32}\.invalid)/.test(url) && url.includes(part),
      ),
    findFrame: end => findOther(end, ({ type, url }) => type === 'iframe' && url.endsWith(end)),
    screenshot,
    userDataPath,
    processId: program.pid,
    async launchAgain(...args) {
      const [code] = await within('the end of the second launch', once(launch(args), 'exit'))
      return code
    },
    findWindow: isWanted => findWindowAt(port, isWanted),
    async kill(what) {
      if (what === 'window') return crash(page)
      if (what === 'program') {
        program.kill('SIGKILL')
        await ended()
        return
      }
      const children = execFileSync('ps', ['-o', 'pid=', '--ppid', String(program.pid)], { encoding: 'utf8' })
      for (const pid of children.trim().split(/\s+/)) process.kill(Number(pid), 'SIGKILL')
    },
    async countWindows() {
      return (await listTargets(port)).filter(({ type }) => type === 'app' || type === 'page').length
    },
    async close() {
      await rememberScreen()
      page.close()
      program.kill()
      await ended()
      if (!options.userDataPath) removeFolder(userDataPath)
    },
  }
}
