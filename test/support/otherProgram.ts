import { askDisplay, connectToDisplay } from './screen.ts'

declare module 'x11' {
  interface Client {
    AllocID(): number
    CreateWindow(id: number, parent: number, x: number, y: number, width: number, height: number): void
    MapWindow(id: number): void
  }
}

/** From a taskbar, whose wishes the window manager grants to any window. */
const FROM_TASKBAR = 2

export interface OtherProgram {
  /** Closes a window of any program as a taskbar does. */
  closeWindow(id: number): void
  end(): void
}

/** Opens a window of another program, which takes the keyboard. */
export async function startOtherProgram(): Promise<OtherProgram> {
  const { client, root } = await connectToDisplay()
  const closing = await askDisplay<number>(done => client.InternAtom(false, '_NET_CLOSE_WINDOW', done))
  const id = client.AllocID()
  client.CreateWindow(id, root, 0, 0, 200, 100)
  client.MapWindow(id)
  return {
    closeWindow: window => client.SendClientMessage(root, window, closing, 32, [0, FROM_TASKBAR, 0, 0, 0]),
    end: () => client.close(() => {}),
  }
}
