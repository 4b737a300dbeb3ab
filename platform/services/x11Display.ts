import type {
  Callback,
  Client,
  Connection,
  DisplayEvent,
  InputExtension,
  KeyboardControls,
  KeyboardExtension,
  SyncExtension,
  SystemCounter,
} from 'x11'
import { swallow } from '../debug.ts'

/** What the window manager keeps on the X server, by native window. */
export interface Display {
  findByTitle(part: string): Promise<number | undefined>
  isActive(window: number): Promise<boolean>
  /** Such as "ABOVE" or "MODAL". */
  setState(window: number, state: string, isOn: boolean): Promise<void>
  setParent(window: number, parent: number): Promise<void>
  /** Takes a window off the screen and out of the task bar. Its program does not notice, and runs on. */
  withdraw(window: number): void
  /** Windows of one class belong together in the task bar. */
  setClass(window: number, name: string): Promise<void>
  /** Gives a window its icon, and gives it back whenever the engine has set its own, until `end` settles. */
  keepIcon(window: number, icon: WindowIcon, end: Promise<void>): Promise<void>
  /** Keeps a function key from a window's program, and tells of each press, until `end` settles. */
  takeKey(window: number, key: FunctionKey, onPress: () => void, end: Promise<void>): Promise<void>
  /**
   * Until `end` settles, what is typed and clicked after one of these keys, in whichever program, waits until the answer is
   * called. The display itself lets go after a moment, whatever becomes of us. A key that comes right after another is
   * kept from the window's program, and told. So is each Enter, which the program gets all the same.
   */
  holdAfter<Key extends LetterKey>(
    window: number,
    keys: readonly Key[],
    { onCaught, onEnter }: { onCaught: (key: Key) => void; onEnter: () => void },
    end: Promise<void>,
  ): Promise<() => void>
}

interface Modifiers {
  shift?: boolean
  control?: boolean
  alt?: boolean
}

export interface FunctionKey extends Modifiers {
  /** 4 for F4 */
  number: number
}

export interface LetterKey extends Modifiers {
  /** "l" */
  key: string
}

export interface WindowIcon {
  /** At most 128 pixels: a larger one does not fit into a request. */
  side: number
  /** Red, green, blue and opacity of each pixel. */
  pixels: Buffer
}

const PROPERTY_CHANGE = 0x40_0000
const UNMAP_NOTIFY = 18
const FOR_WINDOW_MANAGER = 0x18_0000

/** The display wants blue first, and the icon's size before it. */
function iconProperty({ side, pixels }: WindowIcon): Buffer {
  const property = Buffer.alloc(8 + pixels.length)
  property.writeUInt32LE(side, 0)
  property.writeUInt32LE(side, 4)
  pixels.copy(property, 8)
  for (let at = 8; at < property.length; at += 4) {
    const red = property[at]!
    property[at] = property[at + 2]!
    property[at + 2] = red
  }
  return property
}

/** What the display calls the key before F1. */
const F0 = 0xffbd
/** That among the letters and that beside the numbers. */
const ENTER_KEYS = [0xff0d, 0xff8d]
const FIRST_KEY = 8
const KEY_COUNT = 248
const SHIFT = 1
const CAPS_LOCK = 2
const CONTROL = 4
const ALT = 8
const NUM_LOCK = 16
const LOCKS = [0, CAPS_LOCK, NUM_LOCK, CAPS_LOCK | NUM_LOCK]
/** Neither the mouse nor the other keys wait for us. */
const AT_ONCE = 1
/** They wait until we let go. */
const HELD = 0
const NOW = 0
const ORDINARY_KEYBOARD = 0x100
/** Longer, and the user would notice that the mouse stands still. */
const HOLDS_AT_MOST = 300
/** How long before a key that is held down would repeat the display lets go. */
const IN_TIME = 100
const FROM_NOW = 1
const HAS_REACHED = 2
/** The letters of Western Europe end here. */
const LAST_LATIN = 0xff
const ALL_KEYBOARDS = 1
const IS_REPEATED = 0x1_0000

const heldWith = ({ shift, control, alt }: Modifiers): number =>
  (shift ? SHIFT : 0) | (control ? CONTROL : 0) | (alt ? ALT : 0)
const heldIn = (buttons: number): number => buttons & (SHIFT | CONTROL | ALT)

const ANY_TYPE = 0
const REPLACE = 0
/** In units of four bytes: more windows and longer titles than anybody has. */
const WHOLE_PROPERTY = 100_000
/** For the window manager: the wish comes from an ordinary program. */
const FROM_PROGRAM = 1

/** What is asked for in one run is sent in one piece: the display would else hold keys before it knows for how long. */
const IN_ONE_PIECE = { bufferRequests: { flushOnReply: false } }

const ask = <Value>(call: (done: Callback<Value>) => void) =>
  new Promise<Value>((resolve, reject) => {
    call((error, value) => (error ? reject(error) : resolve(value)))
  })

async function connect(): Promise<Connection> {
  const { default: x11 } = await import('x11')
  const connection = await ask<Connection>(done => x11.createClient(IN_ONE_PIECE, done))
  // A window that closes meanwhile is an error here, and no loss.
  connection.client.on('error', () => {})
  return connection
}

export async function withDisplay<Result>(act: (display: Display) => Promise<Result>): Promise<Result> {
  const { client, screen } = await connect()
  try {
    return await act(describe(client, screen[0]!.root))
  } finally {
    await new Promise(resolve => client.close(resolve))
  }
}

function describe(client: Client, root: number): Display {
  const atom = (name: string) => ask<number>(done => client.InternAtom(false, name, done))

  async function read(window: number, name: string): Promise<Buffer> {
    const property = await atom(name)
    return new Promise(resolve => {
      client.GetProperty(0, window, property, ANY_TYPE, 0, WHOLE_PROPERTY, (error, found) =>
        resolve(error ? Buffer.alloc(0) : found.data),
      )
    })
  }

  async function readWindow(window: number, name: string): Promise<number | undefined> {
    const value = await read(window, name)
    return value.length >= 4 ? value.readUInt32LE() : undefined
  }

  /** What each key gives: plain and with Shift in the first layout, then in the second. */
  const readKeys = () => ask<number[][]>(done => client.GetKeyboardMapping(FIRST_KEY, KEY_COUNT, done))

  return {
    async findByTitle(part) {
      const list = await read(root, '_NET_CLIENT_LIST')
      for (let at = 0; at < list.length; at += 4) {
        const window = list.readUInt32LE(at)
        if ((await read(window, '_NET_WM_NAME')).includes(part)) return window
      }
      return undefined
    },

    async isActive(window) {
      const active = await readWindow(root, '_NET_ACTIVE_WINDOW')
      return active === window || (!!active && (await readWindow(active, 'WM_TRANSIENT_FOR')) === window)
    },

    async setState(window, state, isOn) {
      const property = await atom('_NET_WM_STATE')
      const value = await atom(`_NET_WM_STATE_${state}`)
      client.SendClientMessage(root, window, property, 32, [isOn ? 1 : 0, value, 0, FROM_PROGRAM, 0])
    },

    async setParent(window, parent) {
      const value = Buffer.alloc(4)
      value.writeUInt32LE(parent)
      const property = await atom('WM_TRANSIENT_FOR')
      client.ChangeProperty(REPLACE, window, property, await atom('WINDOW'), 32, value)
    },

    withdraw(window) {
      client.UnmapWindow(window)
      // The window manager is to be told as well: one that was minimised is unmapped already.
      const notice = Buffer.alloc(32)
      notice[0] = UNMAP_NOTIFY
      notice.writeUInt32LE(root, 4)
      notice.writeUInt32LE(window, 8)
      client.SendEvent(root, false, FOR_WINDOW_MANAGER, notice)
    },

    async setClass(window, name) {
      const value = Buffer.from(`${name}\0${name}\0`, 'latin1')
      client.ChangeProperty(REPLACE, window, await atom('WM_CLASS'), await atom('STRING'), 8, value)
    },

    async keepIcon(window, icon, end) {
      const value = iconProperty(icon)
      const property = await atom('_NET_WM_ICON')
      const type = await atom('CARDINAL')
      const set = () => client.ChangeProperty(REPLACE, window, property, type, 32, value)
      client.on('event', async ({ name, atom: changed }) => {
        const isIcon = name === 'PropertyNotify' && changed === property
        // Our own change is told too.
        if (isIcon && !(await read(window, '_NET_WM_ICON')).equals(value)) set()
      })
      client.ChangeWindowAttributes(window, { eventMask: PROPERTY_CHANGE })
      set()
      await end
    },

    async takeKey(window, { number, ...modifiers }, onPress, end) {
      const symbols = await readKeys()
      const key = FIRST_KEY + symbols.findIndex(([plain]) => plain === F0 + number)
      const held = heldWith(modifiers)
      client.on('event', ({ name, keycode, buttons = 0 }) => {
        if (name !== 'KeyPress' || keycode !== key || heldIn(buttons) !== held) return
        // The program is to see how the modifiers come up.
        client.UngrabKeyboard(NOW)
        onPress()
      })
      for (const locks of LOCKS) client.GrabKey(window, 0, held | locks, key, AT_ONCE, AT_ONCE)
      await end
    },

    async holdAfter(window, keys, { onCaught, onEnter }, end) {
      const keyboard = await ask<KeyboardExtension>(done => client.require('xkb', done))
      const input = await ask<InputExtension>(done => client.require('xinput', done))
      const sync = await ask<SyncExtension>(done => client.require('sync', done))
      const clocks = await ask<SystemCounter[]>(done => sync.ListSystemCounters(done))
      const clock = clocks.find(({ name }) => name === 'SERVERTIME')!.counter
      // While the display has a client wait, it takes nothing from it: another one must let go.
      const { client: holder } = await connect()
      const { Await } = await ask<SyncExtension>(done => holder.require('sync', done))
      end.then(() => holder.close(() => {}))

      const readControls = () => ask<KeyboardControls>(done => keyboard.GetControls(ORDINARY_KEYBOARD, done))
      let controls = await readControls()
      let symbols = await readKeys()
      let layout = 0
      let holds = 0
      const endedHolds = client.AllocID()
      sync.CreateCounter(endedHolds, holds)

      /** Which of the keys a press is. */
      function meant(code: number, held: number) {
        const all = symbols[code - FIRST_KEY] ?? []
        const letter = all[2 * layout] ?? 0
        // For one of another alphabet the engine takes the Latin one.
        const letters = letter > LAST_LATIN ? all : [letter]
        return keys.find(key => heldWith(key) === heldIn(held) && letters.includes(key.key.charCodeAt(0)))
      }

      /** What has waited comes all at once. Another such key among it is caught, so that its letters wait in their turn. */
      function endHold(hold: number): void {
        const presses = symbols
          .flatMap((_, at) => keys.map(key => ({ code: FIRST_KEY + at, held: heldWith(key) })))
          .filter(({ code, held }) => meant(code, held))
          .flatMap(({ code, held }) => LOCKS.map(locks => ({ code, held: held | locks })))
        for (const { code, held } of presses) holder.GrabKey(window, 0, held, code, HELD, HELD)
        // The display does not see the key come up meanwhile: once it repeats, it would go on for ever.
        const limit = Math.min(HOLDS_AT_MOST, controls.repeatDelay - IN_TIME)
        Await([
          { counter: endedHolds, value: hold, testType: HAS_REACHED },
          { counter: clock, value: limit, valueType: FROM_NOW, testType: HAS_REACHED },
        ])
        holder.UngrabKeyboard(NOW)
        for (const { code, held } of presses) holder.UngrabKey(window, code, held)
        // If nothing was caught, the next wait must end too: it would catch a later key, and let go of it too soon.
        holder.GetInputFocus(() => {
          if (holds === hold) sync.SetCounter(endedHolds, ++holds)
        })
      }

      async function hear({ name, detail = 0, mods, group, flags = 0 }: DisplayEvent): Promise<void> {
        if (name === 'MappingNotify') symbols = await readKeys()
        if (name !== 'XIKeyPress' || !mods || !group) return
        layout = group.effective
        if (ENTER_KEYS.includes(symbols[detail - FIRST_KEY]?.[0] ?? 0)) onEnter()
        // Those of a key that is held down come faster than we could let go.
        if (flags & IS_REPEATED || !meant(detail, mods.effective)) return
        holds += 1
        // A click would else come with the Ctrl that has been let go of meanwhile.
        holder.GrabKeyboard(window, 0, NOW, HELD, HELD)
        endHold(holds)
        endHold(holds + 1)
        // For the next time: the user may have set another one.
        controls = await readControls()
      }
      client.on('event', event => hear(event).catch(swallow))
      holder.on('event', ({ name, keycode = 0, buttons = 0 }) => {
        const key = name === 'KeyPress' && meant(keycode, buttons)
        if (!key) return
        holds += 1
        endHold(holds + 1)
        onCaught(key)
      })
      // The engine hears the keys as well.
      input.XISelectEvents(window, { deviceId: ALL_KEYBOARDS, mask: ['KeyPress'] })
      return () => sync.SetCounter(endedHolds, holds)
    },
  }
}
