import type { ProfileEntry } from '../../messages/profiles.ts'
import { openDialog } from '../elements/dialog.ts'
import { redrawKeepingFocus, tabStops } from '../elements/focusTrap.ts'
import { icon } from '../elements/icon.ts'
import { keyedButton, make } from '../elements/make.ts'
import { webviews } from '../webviews/webviews.ts'
import { closeAll, isBeside } from '../windows/houseOverlay.ts'
import { drawManageList } from './manageList.ts'

import { onLoad } from './profileData.ts'
import { drawForm } from './profileForm.ts'
import type { View, Views } from './view.ts'

const TITLE_ID = 'corv-profile-dialog-title'

/** The dialog while it is open, with the view that it shows. */
let shown: { panel: HTMLElement; close(): void; view: View; draw(): View } | undefined

function close(): void {
  shown?.close()
}

function fill(panel: HTMLElement, { title, sub, body, footer }: View): void {
  const heading = make('h2', 'dialog-title', title)
  heading.id = TITLE_ID
  const closeButton = keyedButton('close', 'icon-button house-close', close, icon('carbon:close'))
  closeButton.title = 'Close'
  closeButton.ariaLabel = 'Close'
  const header = make(
    'header',
    '',
    heading,
    ...(sub ? [make('p', 'dialog-description', sub)] : []),
    closeButton,
  )
  panel.replaceChildren(
    header,
    make('div', 'profile-dialog-body', ...body),
    make('div', 'dialog-buttons', ...footer),
  )
}

function listen(panel: HTMLElement): void {
  panel.addEventListener('mousedown', event => {
    if (event.target === panel && isBeside(event, panel.getBoundingClientRect())) close()
  })
  panel.addEventListener('keydown', event => {
    if (event.key !== 'Escape') return
    event.preventDefault()
    ;(shown?.view.back ?? close)()
  })
}

function open(draw: () => View): void {
  closeAll()
  openDialog<void>({
    className: 'profile-dialog',
    width: 520,
    dismissed: undefined,
    draw(panel, answer) {
      panel.setAttribute('aria-labelledby', TITLE_ID)
      listen(panel)
      shown = { panel, close: answer, view: draw(), draw }
    },
  }).then(() => {
    shown = undefined
    webviews.focusUnlessTaken()
  })
}

function show(draw: () => View): void {
  if (shown) Object.assign(shown, { view: draw(), draw })
  else open(draw)
  const { panel, view } = shown!
  fill(panel, view)
  ;(panel.querySelector<HTMLElement>('input.field') ?? tabStops(panel)[0])?.focus()
}

function redraw(): void {
  if (!shown?.view.followsChanges?.()) return
  const { panel } = shown
  const body = () => panel.querySelector('.profile-dialog-body')!
  const { scrollTop } = body()
  const view = shown.draw()
  shown.view = view
  redrawKeepingFocus(panel, () => fill(panel, view))
  body().scrollTop = scrollTop
}

/** The one dialog in which profiles are added, changed and deleted. */
export const profileDialog: Views = {
  showAdd: () => show(() => drawForm(profileDialog)),
  showEdit: (profile: ProfileEntry) => show(() => drawForm(profileDialog, profile)),
  showManage: () => show(() => drawManageList(profileDialog)),
  redraw,
  focus: key => shown?.panel.querySelector<HTMLElement>(`[data-key="${CSS.escape(key)}"]`)?.focus(),
  close,
}

onLoad(redraw)
