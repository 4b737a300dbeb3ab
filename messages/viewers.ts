import { fromContent, fromInternal, fromWindow } from './define.ts'

export const viewerMessages = {
  /** A viewer asks for the document that its own address names, and for no other. `documentPart` answers. */
  readDocument: fromInternal(),
  /** Whether a tab shows or loads an address as the answer to a form. A viewer would ask without what was sent. */
  wasPosted: fromWindow<{ tabId: string; url: string }, boolean>(),
  /** The page looks like an article. */
  canReader: fromContent(),
  /** The reader has found an article in its document. */
  articleFound: fromInternal(),
  exitReaderView: fromInternal(),
}

/** Raised on its window by a page that has put the same text into other elements: a search marks it there. */
export const TEXT_MOVED = 'corv:text-moved'

/** On a viewer's own controls, which are no part of its document: a search passes them over. */
export const VIEWER_CONTROLS = 'data-viewer-controls'

export interface DocumentHead {
  /** The address that answered, after all redirects. */
  url: string
  /** The whole header, with its parameters. */
  contentType: string
}

/** The head of what was read, or the target of a redirect that was not followed. */
export type DocumentEnd = { head: DocumentHead } | { movedTo: string }

/** A document comes as any number of pieces in Base64, and then its end or the reason why it broke off. */
export type DocumentPart = { piece: string } | DocumentEnd | { error: string }

export interface ViewerNotices {
  documentPart: DocumentPart
}

/** What the window may have a viewer do; the page offers it as the global `parentProcessActions`. */
interface ViewerActions {
  /** Settles when all text can be searched; true if some of it was missing before. */
  startFindInPage(): Promise<boolean>
}

export interface ReaderActions extends ViewerActions {
  printArticle(): void
  /** To open the site's other articles here by themselves. Not in a private tab: the answer names the site. */
  offerAutomaticReader(): void
}

export interface PDFText {
  text: string
  /** Some of the document is missing. */
  truncated: boolean
}

export interface PDFActions extends ViewerActions {
  downloadPDF(): void
  printPDF(): void
  endFindInPage(): void
  /** The document's words, or nothing without one. Where they are longer than `limit` they begin at the page in sight. */
  readText(limit: number): Promise<PDFText | undefined>
  /** Draws the pages down to `height`, in CSS pixels from the top, also those out of sight, until `endPicture`. */
  beginPicture(height: number): Promise<void>
  endPicture(): void
}
