import type { IconName } from '../elements/icon.ts'
import { icon } from '../elements/icon.ts'
import { make } from '../elements/make.ts'
import { giveKeysBack } from '../elements/topLayer.ts'
import { ipc } from '../util/ipc.ts'
import { platformType, windowState } from '../util/windowState.ts'

const minimize = () => ipc.send('minimize')
const maximize = () => ipc.send('maximize')
const restore = () => (windowState.isFullScreen ? ipc.send('setFullScreen', false) : ipc.send('unmaximize'))
const close = () => ipc.send('close')

const fillsScreen = () => windowState.isMaximized || windowState.isFullScreen

function windowButton(id: string, title: string, glyph: IconName, act: () => void): HTMLButtonElement {
  const button = make('button', '', icon(glyph))
  Object.assign(button, { id, title, type: 'button', tabIndex: -1 })
  button.addEventListener('click', act)
  // Whatever has the focus keeps it, also for when the window comes back.
  button.addEventListener('mousedown', event => event.preventDefault())
  return button
}

function forWindows(): HTMLElement {
  const larger = windowButton('caption-maximize', 'Maximize', 'carbon:stop', maximize)
  const smaller = windowButton('caption-restore', 'Restore', 'carbon:copy', restore)
  const showOne = () => {
    larger.hidden = fillsScreen()
    smaller.hidden = !fillsScreen()
  }
  windowState.onChange(showOne)
  showOne()
  return make(
    'div',
    'windows-caption-buttons',
    windowButton('caption-minimise', 'Minimize', 'carbon:subtract', minimize),
    larger,
    smaller,
    windowButton('caption-close', 'Close', 'carbon:close', close),
  )
}

function forLinux(): HTMLElement {
  const resize = windowButton('maximize-button', '', 'carbon:stop', () =>
    fillsScreen() ? restore() : maximize(),
  )
  const nameIt = () => {
    resize.title = fillsScreen() ? 'Restore' : 'Maximize'
  }
  windowState.onChange(nameIt)
  nameIt()
  const buttons = make(
    'div',
    '',
    windowButton('minimize-button', 'Minimize', 'carbon:subtract', minimize),
    resize,
    windowButton('close-button', 'Close', 'carbon:close', close),
  )
  buttons.id = 'linux-control-buttons'
  return buttons
}

/** A modal dialog makes all around it dead to clicks, and gets them itself. The buttons of a system frame go on working. */
function passClick({ target, clientX, clientY }: MouseEvent, buttons: HTMLElement): void {
  const isWithin = (element: Element) => {
    const { left, right, top, bottom } = element.getBoundingClientRect()
    return clientX >= left && clientX < right && clientY >= top && clientY < bottom
  }
  if (!(target instanceof HTMLDialogElement) || isWithin(target) || !isWithin(buttons)) return
  for (const button of buttons.querySelectorAll('button')) if (isWithin(button)) button.click()
}

/** Draws the buttons that a system frame would have. They must come after what moves the window, or take no clicks. */
export function addWindowButtons(dragArea: HTMLElement, focusPage: () => void): void {
  if (platformType === 'mac') return
  const buttons = platformType === 'windows' ? forWindows() : forLinux()
  for (const press of ['click', 'auxclick']) buttons.addEventListener(press, () => giveKeysBack(focusPage))
  dragArea.after(buttons)
  addEventListener('click', event => passClick(event, buttons), true)
}
