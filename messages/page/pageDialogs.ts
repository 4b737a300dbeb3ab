/** What a web page shows by alert, confirm and prompt, and the browser's questions before a page is left. */
export interface PageDialogRequest {
  id: number
  tabId: string
  type: 'alert' | 'confirm' | 'prompt' | 'leave' | 'resend'
  message: string
  defaultText: string
  /** Who speaks, such as "example.com" or an extension's name; empty for the browser's own question. */
  site: string
  /** The page keeps asking: the user may silence it. */
  canSilence: boolean
  /** A program's work in the page has raised it, while the user was typing there. */
  isUnexpected: boolean
}

export interface PageDialogAnswer {
  isAccepted: boolean
  text?: string
  isSilenced?: boolean
}

export interface PageDialogNotices {
  /** Needs no answer any more: another window gave it, or whoever asked is gone. */
  endPageDialog: number
}

export interface PageDialogQuestions {
  /** Drawn above the tab's page; the rest of the window goes on. */
  showPageDialog: { data: PageDialogRequest; answer: PageDialogAnswer }
}
