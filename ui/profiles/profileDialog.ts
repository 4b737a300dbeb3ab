import type { ProfileEntry } from '../../messages/profiles.ts'
import { redrawKeepingFocus } from '../elements/focusTrap.ts'
import { make } from '../elements/make.ts'
import { makeOverlay } from '../windows/houseOverlay.ts'
import { drawManageList } from './manageList.ts'

import { onLoad } from './profileData.ts'
import { drawForm } from './profileForm.ts'
import type { View, Views } from './view.ts'

/** The view that the dialog shows while it is open. */
let shown: { view: View; draw(): View } | undefined

const overlay = makeOverlay({
  id: 'corv-profile-dialog',
  title: 'Profiles',
  width: 520,
  className: 'profile-dialog is-tall',
  closeLabel: 'Close',
  onClose() {
    shown = undefined
  },
})
// Escape can lead back to another view.
overlay.closeButton.title = 'Close'

function fill({ title, sub, body, footer, back }: View): void {
  overlay.setTitle(title)
  overlay.confirming = back
  overlay.body.replaceChildren(
    ...(sub ? [make('p', 'dialog-description', sub)] : []),
    make('div', 'profile-dialog-body', ...body),
    make('div', 'dialog-buttons', ...footer),
  )
}

function show(draw: () => View): void {
  overlay.show()
  shown = { view: draw(), draw }
  fill(shown.view)
  ;(overlay.body.querySelector<HTMLElement>('input.field') ?? overlay.closeButton).focus()
}

function redraw(): void {
  if (!shown?.view.followsChanges?.()) return
  const scroller = () => overlay.body.querySelector('.profile-dialog-body')!
  const { scrollTop } = scroller()
  const view = shown.draw()
  shown.view = view
  redrawKeepingFocus(overlay.body.parentElement!, () => fill(view))
  scroller().scrollTop = scrollTop
}

/** The one dialog in which profiles are added, changed and deleted. */
export const profileDialog: Views = {
  showAdd: () => show(() => drawForm(profileDialog)),
  showEdit: (profile: ProfileEntry) => show(() => drawForm(profileDialog, profile)),
  showManage: () => show(() => drawManageList(profileDialog)),
  redraw,
  focus: key => overlay.body.querySelector<HTMLElement>(`[data-key="${CSS.escape(key)}"]`)?.focus(),
  close: overlay.close,
}

onLoad(redraw)
