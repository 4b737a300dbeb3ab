import { describePermissions } from '../../ext/extensions/permissionWords.ts'
import type { InstallQuestion } from '../../messages/extensions.ts'
import { button, buttonRow, openDialog } from '../elements/dialog.ts'
import { make } from '../elements/make.ts'
import { isBeside } from '../windows/houseOverlay.ts'
import { closePopover } from '../windows/popover.ts'
import { extIcon } from './parts.ts'

const SEPARATOR = '  ·  '

interface Asked {
  question: InstallQuestion
  answer(isAllowed: boolean): void
}

/** The first one is shown. */
const asked: Asked[] = []
let panel: HTMLElement | undefined
let close = () => {}

function permissionLines({ permissions, hostPermissions }: InstallQuestion): HTMLElement[] {
  const { warnings, others } = describePermissions(permissions, hostPermissions)
  const main =
    warnings.length > 0
      ? [make('p', '', 'It can:'), make('ul', '', ...warnings.map(warning => make('li', '', warning)))]
      : [make('p', '', 'It does not ask for any special permissions.')]
  return [...main, ...others.map(line => make('p', '', line))]
}

function draw(): void {
  const question = asked[0]?.question
  if (!panel || !question) return
  const { name, version, source, networkNote } = question
  const origin =
    source === 'unpacked' ? 'From a folder on this computer (developer mode)' : 'From the Chrome Web Store'
  const facts = version ? `Version ${version}${SEPARATOR}${origin}` : origin
  const title = make('h2', 'dialog-title', `Add "${name || 'this extension'}"?`)
  const body = make(
    'div',
    'ext-question',
    ...permissionLines(question),
    ...(networkNote ? [make('p', 'ext-warning', networkNote)] : []),
    make('p', 'dialog-source', 'Only add extensions you trust. It is added to this profile only.'),
  )
  Object.assign(title, { id: 'ext-confirm-title' })
  Object.assign(body, { id: 'ext-confirm-body' })
  const cancel = button('Cancel', () => answer(false))
  const add = button('Add extension', () => answer(true))
  add.classList.add('primary')
  // The rest of a double click belongs to the question that was here before.
  add.addEventListener('click', event => event.detail > 1 && event.stopImmediatePropagation(), true)
  panel.replaceChildren(
    make(
      'header',
      'ext-question-head',
      extIcon(question, 40),
      make('div', '', title, make('p', 'dialog-source', facts)),
    ),
    body,
    buttonRow(cancel, add),
  )
  panel.scrollTop = 0
  cancel.autofocus = true
  cancel.focus()
}

/** The next question takes the place of this one in the same dialog. */
function answer(isAllowed: boolean): void {
  asked.shift()?.answer(isAllowed)
  if (asked.length > 0) draw()
  else close()
}

async function open(): Promise<void> {
  closePopover()
  await openDialog<void>({
    width: 440,
    dismissed: undefined,
    draw(element, answerDialog) {
      panel = element
      close = answerDialog
      Object.assign(element, { id: 'ext-confirm', role: 'alertdialog' })
      element.setAttribute('aria-labelledby', 'ext-confirm-title')
      element.setAttribute('aria-describedby', 'ext-confirm-body')
      element.addEventListener('keydown', event => {
        if (event.key !== 'Escape') return
        event.preventDefault()
        answer(false)
      })
      element.addEventListener('mousedown', event => {
        if (event.target === element && isBeside(event, element.getBoundingClientRect())) answer(false)
      })
      draw()
    },
  })
  panel = undefined
  // The manager's button that was pressed may be disabled by now.
  document.getElementById('ext-install-field')?.focus()
  // The engine can close a dialog by itself.
  if (asked.length === 0) return
  asked.shift()?.answer(false)
  if (asked.length > 0) open()
}

/** Questions come one after the other, in the order in which they were put. */
export const installQuestion = {
  ask: (question: InstallQuestion): Promise<boolean> =>
    new Promise(resolve => {
      asked.push({ question, answer: resolve })
      // Whatever lay below the dialog can have taken it along.
      if (!panel?.isConnected) open()
    }),

  withdraw(requestId: string): void {
    const index = asked.findIndex(({ question }) => question.requestId === requestId)
    if (index === 0) answer(false)
    else if (index > 0) asked.splice(index, 1)
  },
}
