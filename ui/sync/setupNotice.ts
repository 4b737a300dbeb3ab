import { icon } from '../elements/icon.ts'
import { iconButton } from '../elements/iconButton.ts'
import { make } from '../elements/make.ts'
import { smallButton } from '../elements/smallButton.ts'
import { topHost } from '../elements/topLayer.ts'

const SHOWN_FOR = 10_000
const TEXT = 'New Page Reply Bot setup from another device. Review in Sync'

const notice = make('div', 'sync-toast')
Object.assign(notice, { id: 'sync-toast', role: 'status', popover: 'manual' })

let timer: ReturnType<typeof setTimeout> | undefined

export function hideSetupNotice(): void {
  clearTimeout(timer)
  notice.remove()
}

/** Tells of a bot setup from another computer, in the window's corner, for a while. */
export function showSetupNotice(review: () => void): void {
  hideSetupNotice()
  const reviewButton = smallButton('Review', () => {
    hideSetupNotice()
    review()
  })
  reviewButton.classList.add('primary')
  notice.replaceChildren()
  topHost().append(notice)
  notice.showPopover()
  // Only what is added while the notice is there is read out.
  notice.append(
    icon('carbon:chat-bot'),
    make('span', '', TEXT),
    reviewButton,
    iconButton('carbon:close', 'Close', hideSetupNotice),
  )
  timer = setTimeout(hideSetupNotice, SHOWN_FOR)
}
