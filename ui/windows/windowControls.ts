import { settings } from '../util/settings/settings.ts'
import { webviews } from '../webviews/webviews.ts'
import { addWindowButtons } from './windowButtons.ts'

/** The window's own buttons, where the system draws no frame. */
export const windowControls = {
  initialize(): void {
    document.body.classList.toggle('separate-titlebar', settings.get('useSeparateTitlebar') === true)
    addWindowButtons(document.getElementById('navbar')!, webviews.focus)
  },
}
