import { receive } from './line.ts'
import { EXPECT_FOLDER, type FolderWay } from './wire.ts'

/** Some of the files at a time. */
interface Handed {
  token: string
  files: File[]
  isLast: boolean
}

const indexIn = (parent: Window, frame: Window) =>
  Array.from({ length: parent.length }, (_, index) => parent[index]).indexOf(frame)

function wayFromTop(frame: Window): number[] {
  const { parent } = frame
  return parent === frame ? [] : [...wayFromTop(parent), indexIn(parent, frame)]
}

/** The engine tells of the folder itself, as if that were a file; the page finds the files in its place. */
function fillLater(input: HTMLInputElement, files: FileList): void {
  input.webkitdirectory = false
  const onInput = () => Object.assign(input, { webkitdirectory: true, files })
  input.addEventListener('input', onInput, { capture: true, once: true })
}

/**
 * The window hands the files of a folder to the top frame, and that to the frame with the input. No page hears of it, as
 * this listener comes before those of the page.
 */
export function takeFolders(): void {
  let expected: { token: string; take(handed: Handed): void } | undefined
  let hasCome: Promise<boolean> = Promise.resolve(false)

  addEventListener('message', event => {
    const isFromWindow = event.origin.startsWith('isolated-app:')
    if (!isFromWindow && !expected) return
    const isExpected = event.data?.token === expected?.token
    if (!isFromWindow && !isExpected) return
    event.stopImmediatePropagation()
    const { way = [], origin = '', ...handed }: Handed & Partial<FolderWay> = event.data
    const frame = way.reduce<Window | undefined>((parent, index) => parent?.[index], window)
    if (way.length > 0) frame?.postMessage(handed, origin === 'null' ? '*' : origin)
    else if (isExpected) expected?.take(handed)
  })

  Object.defineProperty(globalThis, EXPECT_FOLDER, {
    value(input: HTMLInputElement, token: string): FolderWay {
      const list = new DataTransfer()
      hasCome = new Promise(resolve => {
        function take({ files, isLast }: Handed): void {
          for (const file of files) list.items.add(file)
          if (!isLast) return
          expected = undefined
          if (list.files.length > 0) fillLater(input, list.files)
          resolve(list.files.length > 0)
        }
        expected = { token, take }
      })
      return { way: wayFromTop(window), origin: self.origin }
    },
  })
  receive('awaitFolder', () => hasCome)
}
