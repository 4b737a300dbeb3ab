import { dangerButton, hint, input, primaryButton, row, secondaryButton } from '../elements/formControls.ts'
import type { IconName } from '../elements/icon.ts'
import { iconButton } from '../elements/iconButton.ts'
import { make } from '../elements/make.ts'
import { composer } from './composer.ts'
import { log } from './log.ts'
import { settingsView } from './settingsView.ts'

export interface SubView {
  /** For the panel's header. */
  button: HTMLButtonElement
  show(): Promise<void>
  /** Draws it anew if it is shown. Of redraws that overlap only the latest is seen. */
  redraw(): Promise<void>
}

const CONTROLS = 'button, input, select, textarea, summary'

/** Takes the place of the conversation. */
export const subViewArea = make('div', 'agent-sub-view')
Object.assign(subViewArea, { hidden: true, tabIndex: -1 })

let shown: SubView | undefined
let lastDrawing = 0

function switchTo(view: SubView | undefined): void {
  const hadKeyboard = subViewArea.contains(document.activeElement)
  for (const each of [shown, view]) {
    each?.button.classList.toggle('active', each === view)
    each?.button.setAttribute('aria-pressed', String(each === view))
  }
  shown = view
  lastDrawing++
  subViewArea.replaceChildren()
  subViewArea.hidden = !view
  log.element.hidden = Boolean(view)
  if (view) return
  log.scroll()
  if (hadKeyboard) composer.focus()
}

export const showConversation = (): void => switchTo(undefined)

settingsView.onShow(showConversation)
composer.onSend(showConversation)

/** A card has the same `data-id` in every drawing. */
const cardOf = (control: Element) => control.closest<HTMLElement>('[data-id]')?.dataset.id

const controlsOf = (card: string | undefined) =>
  [...subViewArea.querySelectorAll<HTMLElement>(CONTROLS)].filter(control => cardOf(control) === card)

/** Finds the control that has the keyboard again, although every drawing has new ones. */
function rememberControl(): (() => HTMLElement) | undefined {
  const { activeElement } = document
  if (!subViewArea.contains(activeElement)) return undefined
  const card = cardOf(activeElement!)
  const place = controlsOf(card).indexOf(activeElement as HTMLElement)
  return () => controlsOf(card)[place] ?? subViewArea
}

/** What is in both drawings, such as a form, stays where it is: moved, it would lose the keyboard and the caret. */
function replaceChildren(children: Element[]): void {
  for (const old of [...subViewArea.children]) if (!children.includes(old)) old.remove()
  for (const [index, child] of children.entries()) {
    const present = subViewArea.children[index]
    if (present !== child) subViewArea.insertBefore(child, present ?? null)
  }
}

const holdsText = (control: HTMLElement): control is HTMLInputElement | HTMLTextAreaElement =>
  control.matches('input:not([type="checkbox"]), textarea')

const fieldsOf = (card: string | undefined) => controlsOf(card).filter(holdsText)

/** What the user has typed into the cards. */
function rememberTexts(): () => void {
  const cards = new Set([...subViewArea.querySelectorAll('[data-id]')].map(cardOf))
  const texts = [...cards].flatMap(card => fieldsOf(card).map(({ value }, place) => ({ card, place, value })))
  return () => {
    for (const { card, place, value } of texts) {
      const field = fieldsOf(card)[place]
      if (field) field.value ||= value
    }
  }
}

function replaceContent(content: HTMLElement[]): void {
  const findControl = rememberControl()
  const writeTexts = rememberTexts()
  const opened = [...subViewArea.querySelectorAll('details[open]')].map(cardOf)
  const added = content.filter(({ isConnected }) => !isConnected)
  replaceChildren([...subViewArea.querySelectorAll('.agent-question'), ...content])
  for (const details of subViewArea.querySelectorAll('details'))
    details.open = opened.includes(cardOf(details))
  writeTexts()
  const first = added.map(each => each.querySelector<HTMLElement>('[autofocus]')).find(Boolean)
  if (first) first.focus()
  else if (!subViewArea.contains(document.activeElement)) findControl?.().focus({ preventScroll: true })
}

interface SubViewOptions {
  icon: IconName
  title: string
  content(): Promise<HTMLElement[]>
}

export function createSubView({ icon, title, content }: SubViewOptions): SubView {
  const view: SubView = {
    button: iconButton(icon, title, () => (shown === view ? showConversation() : view.show())),
    async show() {
      settingsView.element.hidden = true
      switchTo(view)
      subViewArea.focus()
      await view.redraw()
    },
    async redraw() {
      if (shown !== view) return
      const drawing = ++lastDrawing
      const elements = await content()
      if (drawing === lastDrawing) replaceContent(elements)
    },
  }
  view.button.ariaPressed = 'false'
  return view
}

export const heading = (title: string, intro: string): HTMLElement[] => [
  make(
    'div',
    'agent-sub-head',
    make('h3', 'agent-settings-heading', title),
    iconButton('carbon:close', 'Back to the chat', showConversation),
  ),
  hint(intro),
]

/** Says at the end of the view why something did not begin. */
export function showRefusal(text: string): void {
  subViewArea.querySelector('.agent-refusal')?.remove()
  const line = make('p', 'agent-key-status agent-refusal', text)
  line.role = 'alert'
  subViewArea.append(line)
  line.scrollIntoView({ block: 'nearest' })
}

/** For a change that the main process could not keep. */
export const showFailure = (error: Error): void => showRefusal(error.message)

/** A question at the top of the view. True when its form is sent; one that goes with the view never settles. */
function askInline(question: string, control: HTMLElement, yes: HTMLElement, ...more: HTMLElement[]) {
  const findAsker = rememberControl()
  return new Promise<boolean>(resolve => {
    const end = (answer: boolean) => {
      box.remove()
      findAsker?.().focus()
      resolve(answer)
    }
    const cancel = secondaryButton('Cancel', () => end(false))
    const box = make('form', 'agent-card agent-question', make('p', '', question), ...more, row(yes, cancel))
    Object.assign(box, { role: 'group', ariaLabel: question })
    box.addEventListener('submit', event => {
      event.preventDefault()
      end(true)
    })
    box.addEventListener('keydown', event => {
      if (event.key !== 'Escape') return
      // It takes back the question, not the view too.
      event.preventDefault()
      end(false)
    })
    subViewArea.querySelector('.agent-question')?.remove()
    subViewArea.prepend(box)
    subViewArea.scrollTop = 0
    control.focus()
  })
}

export function confirmDeletion(question: string): Promise<boolean> {
  const yes = dangerButton('Delete')
  return askInline(question, yes, yes)
}

/** Nothing after a cancel, or for a blank text. */
export async function askText(question: string, value: string): Promise<string | undefined> {
  const box = Object.assign(input('text'), { value, ariaLabel: question })
  const answer = askInline(question, box, primaryButton('Save'), box)
  box.select()
  return ((await answer) && box.value.trim()) || undefined
}
