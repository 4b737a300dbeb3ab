import { topHost } from './topLayer.ts'

const shownFor = 2500
const errorShownFor = 4000

const notice = document.createElement('div')
notice.className = 'toast'
notice.role = 'status'
notice.popover = 'manual'

let timer: ReturnType<typeof setTimeout> | undefined

/** Shows the window's one short notice, in the middle of the toolbar; a new one takes the place of the last. */
export function toast(text: string, isError = false): void {
  clearTimeout(timer)
  const toolbar = document.getElementById('toolbar')?.getBoundingClientRect()
  const place = toolbar?.height ? toolbar : { top: 52, height: 44 }
  notice.style.top = `${place.top}px`
  notice.style.height = `${place.height}px`
  notice.classList.toggle('error', isError)
  // Emptied and filled while it is in the page, so that a screen reader says the same text twice.
  notice.replaceChildren()
  topHost().append(notice)
  notice.showPopover()
  const words = document.createElement('span')
  words.textContent = text
  notice.append(words)
  timer = setTimeout(() => notice.remove(), isError ? errorShownFor : shownFor)
}
