/** The part of the package that the window manager's module uses. */
declare module 'x11' {
  export type Callback<Value> = (error: Error | null, value: Value) => void

  export interface DisplayEvent {
    name: string
    atom?: number
    keycode?: number
    /** The modifiers of a key too. */
    buttons?: number
    /** Of a key that several programs may hear. */
    detail?: number
    mods?: { effective: number }
    /** The layout in use. */
    group?: { effective: number }
    flags?: number
  }

  export interface InputExtension {
    XISelectEvents(window: number, masks: { deviceId: number; mask: readonly string[] }): void
  }

  export interface KeyboardControls {
    repeatDelay: number
  }

  export interface KeyboardExtension {
    GetControls(keyboard: number, callback: Callback<KeyboardControls>): void
  }

  export interface SystemCounter {
    counter: number
    name: string
  }

  export interface Condition {
    counter: number
    value: number
    valueType?: number
    testType: number
  }

  export interface SyncExtension {
    ListSystemCounters(callback: Callback<SystemCounter[]>): void
    CreateCounter(counter: number, value: number): void
    SetCounter(counter: number, value: number): void
    /** The display takes nothing more from the client until one of them holds. */
    Await(conditions: readonly Condition[]): void
  }

  export interface Client {
    require(extension: 'xinput', callback: Callback<InputExtension>): void
    require(extension: 'xkb', callback: Callback<KeyboardExtension>): void
    require(extension: 'sync', callback: Callback<SyncExtension>): void
    AllocID(): number
    InternAtom(onlyIfExists: boolean, name: string, callback: Callback<number>): void
    GetProperty(
      remove: 0 | 1,
      window: number,
      name: number,
      type: number,
      offset: number,
      length: number,
      callback: Callback<{ data: Buffer }>,
    ): void
    ChangeProperty(mode: number, window: number, name: number, type: number, bits: number, data: Buffer): void
    ChangeWindowAttributes(window: number, values: { eventMask: number }): void
    UnmapWindow(window: number): void
    SendEvent(to: number, propagates: boolean, eventMask: number, event: Buffer): void
    SendClientMessage(to: number, about: number, type: number, bits: number, data: number[]): void
    on(event: 'error', listener: (error: Error) => void): void
    on(event: 'event', listener: (event: DisplayEvent) => void): void
    GetKeyboardMapping(first: number, count: number, callback: Callback<number[][]>): void
    GrabKey(
      window: number,
      keepsOwner: 0 | 1,
      modifiers: number,
      key: number,
      pointerMode: 0 | 1,
      keyboardMode: 0 | 1,
    ): void
    GrabKeyboard(
      window: number,
      keepsOwner: 0 | 1,
      time: number,
      pointerMode: 0 | 1,
      keyboardMode: 0 | 1,
    ): void
    UngrabKeyboard(time: number): void
    /** Its answer comes after the events of all that was asked for before. */
    GetInputFocus(callback: Callback<object>): void
    UngrabKey(window: number, key: number, modifiers: number): void
    close(callback: (error?: Error) => void): void
  }

  export interface Connection {
    client: Client
    screen: { root: number }[]
  }

  const x11: {
    createClient(options: { bufferRequests: { flushOnReply: boolean } }, callback: Callback<Connection>): void
    createClient(callback: Callback<Connection>): void
  }
  export default x11
}
