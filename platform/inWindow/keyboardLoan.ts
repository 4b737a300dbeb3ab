import {
  type HeldKey,
  holdKey,
  isOwnKey,
  isOwnText,
  isTyping,
  type ProgramsTyping,
} from '../shared/heldKeys.ts'
import { COMPOSITION, TypingWatch } from '../shared/typing.ts'
import { type ControlledFrame, isGuest } from './controlledFrame.ts'
import { focusGuest } from './fullScreen.ts'
import type { LoanCommands } from './guestWire.ts'

interface Loan {
  guest: HTMLElement
  lender: Element | null
  /** Where the user has gone since: the program's press can take the keyboard from there once more. */
  usersNext?: Element
  hadFocus: boolean
  /** The program's input is done, but not all keys of the user's have been handed on. */
  isBack: boolean
  own: ProgramsTyping
  hasOwnText: boolean
  held: HeldKey[]
}

/** Ends a loan that the main process has forgotten: the window must never stay deaf. */
const LOAN_LIMIT = 8000

/** Neither a page's process, nor a key that was meant for another place, may answer one of the window's questions. */
const isQuestion = (element: Element | null) => Boolean(element?.closest('dialog, button'))

let loan: Loan | undefined

export const isKeyboardLent = (): boolean => loan !== undefined

/** Meanwhile the focus tells nothing of where the user is, and must stay. */
export const hasProgramKeyboard = (): boolean => loan?.isBack === false

/** Lends the window's keyboard to a guest for a moment, in a way that the interface does not notice. */
export function lendKeyboard(
  elementOf: (id: string) => ControlledFrame | undefined,
  giveKeyboard: (element: HTMLElement) => void,
): LoanCommands {
  const typing = new TypingWatch()
  let timer: ReturnType<typeof setTimeout> | undefined

  /** The user has gone to a field meanwhile, such as that of a new tab, and types there. */
  function hasMovedOn({ guest, lender }: Loan): boolean {
    const holder = document.activeElement
    return ![guest, lender, document.body].includes(holder as HTMLElement) && !isQuestion(holder)
  }

  function onKey(event: KeyboardEvent): void {
    if (!event.isTrusted) return
    if (event.type === 'keydown') typing.noteKey()
    if (!loan || hasMovedOn(loan)) return
    const held = holdKey(event)
    if (held) loan.held.push(held)
  }
  addEventListener('keydown', onKey, true)
  addEventListener('keyup', onKey, true)
  addEventListener(
    'beforeinput',
    event => {
      if (!loan || !isOwnText(event, loan.own.text)) return
      loan.hasOwnText = true
      event.preventDefault()
    },
    true,
  )
  for (const type of COMPOSITION)
    addEventListener(type, () => typing.noteComposition(type !== 'compositionend'), true)

  // Menus close, and fields store their text, when they lose the focus.
  for (const type of ['blur', 'focus', 'focusin', 'focusout', 'change']) {
    addEventListener(
      type,
      event => {
        if (!loan) return
        if (type === 'focusin' && event.target !== loan.guest) loan.usersNext = event.target as Element
        event.stopImmediatePropagation()
      },
      true,
    )
  }

  function giveBack(isUsers = false): void {
    if (!loan) return
    loan.isBack = true
    const { guest, usersNext } = loan
    if (isUsers) loan.lender = guest
    const lender = !isUsers && usersNext?.checkVisibility() ? usersNext : loan.lender
    if (lender === guest) return
    // Whoever has taken the keyboard meanwhile, such as the page's own dialog, keeps it.
    const holder = [guest, document.body].includes(document.activeElement as HTMLElement)
      ? lender
      : document.activeElement
    if (!(holder instanceof HTMLElement)) return
    // After a press in a guest the window still believes that it has the focus: `focus` alone would do nothing.
    guest.blur()
    holder.blur()
    if (!isGuest(holder)) window.focus()
    giveKeyboard(holder)
  }

  function handOn(heldInPage: HeldKey[], { held, lender }: Partial<Loan> = loan ?? {}): HeldKey[] {
    const holder = document.activeElement
    const takesAnyKey = holder === lender && !isQuestion(holder)
    const keys = [...(held?.splice(0) ?? []), ...heldInPage]
      .filter(key => takesAnyKey || isTyping(key))
      .sort((a, b) => a.time - b.time)
    // Only the main process reaches into a page, or into a frame such as an extension's popup.
    if (isGuest(holder) || holder instanceof HTMLIFrameElement) return keys
    // Text that is put in at once comes before the user's next key.
    const firstOther = keys.findIndex(key => !isTyping(key))
    const toPress = firstOther < 0 ? [] : keys.splice(firstOther)
    for (const { key } of keys)
      document.execCommand(key === 'Backspace' ? 'delete' : 'insertText', false, key)
    return toPress
  }

  function endLoan(heldInPage: HeldKey[]): HeldKey[] {
    clearTimeout(timer)
    const { hadFocus, ...ended } = loan ?? {}
    loan = undefined
    const hasFocus = document.hasFocus()
    // Such as by a question of the page.
    if (hadFocus !== undefined && hadFocus !== hasFocus) dispatchEvent(new Event(hasFocus ? 'focus' : 'blur'))
    return handOn(heldInPage, ended)
  }

  return {
    typing: () => ({ quiet: typing.quiet, composes: typing.composes }),
    hasKeyboard: id => document.activeElement === elementOf(id),
    beginLoan(id, own) {
      const guest = elementOf(id)
      if (!guest) return 'refused'
      loan = {
        guest,
        lender: document.activeElement,
        hadFocus: document.hasFocus(),
        isBack: false,
        own,
        hasOwnText: false,
        held: [],
      }
      timer = setTimeout(() => {
        giveBack()
        endLoan([])
      }, LOAN_LIMIT)
      focusGuest(guest)
      if (document.activeElement !== guest) return 'refused'
      return loan.lender === guest ? 'kept' : 'moved'
    },
    giveBack,
    dropOwnTyping() {
      const { held = [], own, hasOwnText = false } = loan ?? {}
      const index = held.findIndex(key => isOwnKey(key, own))
      if (index >= 0) held.splice(index, 1)
      return index >= 0 || hasOwnText
    },
    handOn: heldInPage => handOn(heldInPage),
    endLoan,
  }
}
