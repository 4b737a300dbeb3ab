import { isOuterLink, shownAddress } from '../../../ext/viewers/addresses.ts'
import type { DocumentHead } from '../../../messages/viewers.ts'
import { askProgram, onNotice } from '../program.ts'

declare global {
  /** Missing in TypeScript's types of the page. */
  interface Uint8ArrayConstructor {
    fromBase64(text: string): Uint8Array<ArrayBuffer>
  }
}

export interface ShownDocument extends DocumentHead {
  bytes: Uint8Array<ArrayBuffer>
}

/** What this viewer is to show; nothing when its address names no document that may be shown. */
export const documentAddress = shownAddress(location.search)

/**
 * Has the program load the document with the user's cookies. A page may ask once. Where the program does not follow a
 * redirect, the tab goes there as by a link from another site.
 */
export async function loadDocument(): Promise<ShownDocument> {
  const pieces: Uint8Array<ArrayBuffer>[] = []
  const head = await new Promise<DocumentHead>((resolve, reject) => {
    onNotice(notice => {
      if (notice.message !== 'documentPart') return
      if ('piece' in notice) pieces.push(Uint8Array.fromBase64(notice.piece))
      else if ('head' in notice) resolve(notice.head)
      else if ('error' in notice) reject(new Error(notice.error))
      else if (isOuterLink(notice.movedTo)) location.replace(notice.movedTo)
      else reject(new Error('The server redirected to an address that is not allowed.'))
    })
    askProgram({ message: 'readDocument' })
  })
  const bytes = new Uint8Array(pieces.reduce((size, { length }) => size + length, 0))
  let offset = 0
  for (const piece of pieces.splice(0)) {
    bytes.set(piece, offset)
    offset += piece.length
  }
  return { ...head, bytes }
}

/** A viewer's markup says that it is busy, and its text waits for the history until it is not. */
export function markShown(): void {
  document.body.ariaBusy = null
}
