import { isFormatting, isOwned, isPressed, isTyping, type PressedKey } from '../../ext/keyMap/combination.ts'
import {
  type Action,
  type Combinations,
  type FixedAction,
  fixedKeyMap,
  OPENS_FIELD,
  userKeyMap,
} from '../../ext/keyMap/keyMap.ts'
import type { KeyInput } from '../../messages/tabs/pageEvents.ts'
import { keyHolder, takeReservedKey } from '../elements/topLayer.ts'
import { neighbours } from '../neighbours.ts'
import { swallow } from '../util/debug.ts'
import { ipc } from '../util/ipc.ts'
import { readableKeys } from '../util/readableKeys.ts'
import { settings } from '../util/settings/settings.ts'
import { platformType } from '../util/windowState.ts'
import { webviews } from '../webviews/webviews.ts'
import { awaitField, pressAhead, pressInNewWindow } from './typedAhead.ts'

export type NamedAction = Action | FixedAction

interface Shortcut {
  combination: string
  run: (combination: string) => void
  contexts?: readonly string[]
  opensField?: boolean
}

interface ShortcutOptions {
  /**
   * What the window has to be busy with, as `data-context` of the body says; "default" when it says nothing. Without any
   * the task overlay is left first: the user would not see what comes behind it, but type into it.
   */
  contexts?: readonly string[]
}

declare global {
  interface Navigator {
    /** Missing in some builds of the engine. */
    readonly keyboard?: { getLayoutMap(): Promise<ReadonlyMap<string, string>> }
  }
}

const isTakenInPage = (combination: string) => `(() => {
  let element = document.activeElement
  while (element?.shadowRoot?.activeElement) element = element.shadowRoot.activeElement
  const fields = '${isFormatting(combination) ? '' : 'input, '}textarea, iframe, frame'
  // A component that shows nobody what is inside it can hold a field.
  const isClosed = element?.localName.includes('-') && !element.shadowRoot
  return Boolean(element?.isContentEditable || element?.editContext || isClosed || element?.matches(fields))
})()`

/** A reserved press that has not come by then was not for this window. */
const RESERVED_KEY_LIMIT = 1000

const isMac = platformType === 'mac'
const keyMap = { ...fixedKeyMap, ...userKeyMap(settings.get('keyMap')) }
const shortcuts: Shortcut[] = []
/** Each works in the dialogs and menus that a selector names. */
const dialogShortcuts: (Shortcut & { dialog: string })[] = []
let layout: ReadonlyMap<string, string> | undefined
const reservedPresses = corvellaWindow.watchReservedPresses()
/** There between the end of a reserved press and the press itself, which comes by a slower way. */
let endReservedWait: (() => void) | undefined

const context = () => document.body.dataset.context || 'default'

const mayRun = ({ contexts }: Shortcut) => !contexts || contexts.includes(context())

const pressedShortcuts = (pressed: PressedKey, among: readonly Shortcut[] = shortcuts) =>
  among.filter(shortcut => isPressed(shortcut.combination, pressed, isMac, layout?.get(pressed.code)))

/** Menus and modal dialogs have the keyboard to themselves. A page's question can always be left behind. */
const isKeyboardTaken = () => Boolean(document.activeElement?.closest('dialog:modal, .menu-layer'))

const shortcutsInDialog = (pressed: PressedKey) =>
  pressedShortcuts(
    pressed,
    dialogShortcuts.filter(({ dialog }) => keyHolder()?.matches(dialog)),
  )

/**
 * The window's own keys and presses overtake those that a busy page holds up. These were not meant for the tab or the
 * field that the user has turned to since.
 */
function isOvertaken(tabId: string, at: number): boolean {
  const hasTurned = tabId !== webviews.selectedId || webviews.typingField() !== undefined
  return hasTurned && corvellaWindow.isOvertaken(at)
}

const bringsField = (among: readonly Shortcut[]) =>
  among.some(shortcut => shortcut.opensField && mayRun(shortcut))

function onReservedKey(pressed: PressedKey): void {
  if (pressInNewWindow(pressed, bringsField(pressedShortcuts(pressed)))) return
  corvellaWindow.noteUse(Date.now())
  const own = shortcutsInDialog(pressed)
  for (const { combination, run } of own) run(combination)
  if (own.length > 0 || takeReservedKey(pressed)) return
  for (const shortcut of pressedShortcuts(pressed)) if (mayRun(shortcut)) shortcut.run(shortcut.combination)
}

const pressedIn = ({ key, code }: KeyboardEvent, held: KeyboardEvent): PressedKey => ({
  key,
  code,
  alt: held.altKey,
  shift: held.shiftKey,
  control: held.ctrlKey,
  meta: held.metaKey,
})

function onKeyInWindow(event: KeyboardEvent): void {
  const { key } = event
  const { activeElement } = document
  if (!event.isTrusted) return
  reservedPresses.endedBy(event)
  if (key === 'Escape' && activeElement?.closest('.popover')) return
  const pressed = pressedIn(event, event)
  const isInField = activeElement?.matches('input, textarea') ?? false
  if (isKeyboardTaken()) {
    for (const { combination, run } of shortcutsInDialog(pressed)) {
      if (isTyping(combination) && isInField) continue
      event.preventDefault()
      event.stopPropagation()
      if (!event.repeat) run(combination)
    }
    return
  }
  const isAnswering = activeElement?.closest('dialog') instanceof Element
  const among = pressedShortcuts(pressed)
  if (among.length > 0 && pressInNewWindow(pressed, bringsField(among))) {
    event.preventDefault()
    return
  }
  for (const shortcut of among) {
    const { combination, run } = shortcut
    if (!mayRun(shortcut) || (isTyping(combination) && isInField)) continue
    // Enter and Escape answer the question.
    if (isAnswering && !isOwned(combination)) continue
    if (isOwned(combination)) event.preventDefault()
    run(combination)
  }
}

/** The letters after a reserved press can come before it. */
function onKeyUpInWindow(event: KeyboardEvent): void {
  if (!event.isTrusted) return
  const held = reservedPresses.endedBy(event)
  if (!held || isKeyboardTaken()) return
  if (!bringsField(pressedShortcuts(pressedIn(event, held)))) return
  endReservedWait?.()
  const press = new Promise<void>(resolve => {
    const end = () => {
      clearTimeout(timer)
      endReservedWait = undefined
      resolve()
    }
    const timer = setTimeout(end, RESERVED_KEY_LIMIT)
    endReservedWait = end
  })
  awaitField(press)
}

/**
 * Whether the page's focused element takes the keys for itself. A frame may hold such an element, and in many editors it
 * is a text area.
 */
async function isForPage(tabId: string, combination: string): Promise<boolean> {
  const ask = () => webviews.callAsync(tabId, 'executeJavaScript', isTakenInPage(combination))
  try {
    // A page that has gone meanwhile gives no answer; the next one does.
    return (await ask().catch(ask)) !== false
  } catch (error) {
    console.warn('The page could not say whether a text is typed into it:', error)
    return true
  }
}

function onKeyInPage(tabId: string, pressed: KeyInput): void {
  for (const shortcut of pressedShortcuts(pressed)) {
    if (!mayRun(shortcut)) continue
    corvellaWindow.noteUse(pressed.at)
    const { combination, run } = shortcut
    if (!isTyping(combination)) run(combination)
    else isForPage(tabId, combination).then(isTaken => !isTaken && run(combination))
  }
}

/** The keyboard shortcuts of the window, whether the interface or a page has the keyboard. */
export const keybindings = {
  /**
   * Runs a function when the keys of an action, or fixed ones, are pressed. All functions of a key run, in order. One
   * that opens a field gives a promise if that takes it a while.
   */
  defineShortcut(
    keys: NamedAction | { keys: Combinations },
    run: (combination: string) => unknown,
    { contexts }: ShortcutOptions = {},
  ): void {
    const combinations = typeof keys === 'string' ? keyMap[keys] : keys.keys
    const opensField = typeof keys === 'string' && OPENS_FIELD.has(keys)
    const runForUser = (combination: string) => {
      if (!contexts) neighbours.taskOverlay?.hide()
      webviews.runForUser(() => {
        const { selectedId } = webviews
        const opening = run(combination)
        if (opensField) awaitField(opening, selectedId)
      })
    }
    for (const combination of [combinations].flat())
      shortcuts.push({ combination, run: runForUser, contexts, opensField })
  },

  /** Lets an action's keys work inside a dialog, which has the keyboard to itself otherwise. */
  defineInDialog(action: NamedAction, dialog: string, run: () => void): void {
    for (const combination of keybindings.combinationsOf(action))
      dialogShortcuts.push({ combination, run, dialog })
  },

  /** The combinations that an action has in this window. */
  combinationsOf: (action: NamedAction): readonly string[] => [keyMap[action]].flat(),

  /** An action's keys as people read them: "Ctrl+Shift+G". */
  label: (action: NamedAction): string =>
    readableKeys(keybindings.combinationsOf(action)[0] ?? '', platformType),

  /** The keys for the end of a tooltip: " (Ctrl+Shift+G)". */
  hint(action: NamedAction): string {
    const label = keybindings.label(action)
    return label && ` (${label})`
  },
}

addEventListener('keydown', onKeyInWindow, true)
addEventListener('keyup', onKeyUpInWindow, true)
webviews.bindEvent('before-input-event', (tabId, input) => {
  if (input.type === 'keyDown' && !isOvertaken(tabId, input.at)) onKeyInPage(tabId, input)
})
ipc.on('reservedKey', pressed => {
  onReservedKey({ ...pressed, code: '' })
  if (endReservedWait) endReservedWait()
  else reservedPresses.forget()
})
ipc.on('pressedAhead', pressed => pressAhead(() => onReservedKey({ ...pressed, code: '' })))
// The engine notes the line that asks. While this script is still being run, it would parse all of it again for that.
queueMicrotask(async () => {
  layout = await navigator.keyboard?.getLayoutMap().catch(swallow)
})
