import type { AppAction, AppPageState } from '../../messages/appWindow.ts'
import { button } from '../elements/dialog.ts'
import { icon } from '../elements/icon.ts'
import { ignoreTyping } from '../elements/ignoreTyping.ts'
import { make } from '../elements/make.ts'
import { ipc } from '../util/ipc.ts'

/** What is typed as a question appears is still meant for the page. */
const READING_TIME = 500

let lastId = 0

/** What every bar tells of the page below it: where that is outside the app, and what it asks to use. */
export class PageBar {
  readonly element: HTMLElement
  readonly #host = make('span', 'as-host')
  readonly #prompt = make('div', 'as-perm')
  readonly #question = make('span', 'as-question')
  readonly #allow = button('Allow', () => this.#answer(true))
  #page = 0
  #asked: number | undefined

  constructor(element: HTMLElement) {
    this.element = element
    this.#question.id = `as-question-${++lastId}`
    this.#prompt.role = 'alertdialog'
    this.#prompt.setAttribute('aria-labelledby', this.#question.id)
    this.#allow.classList.add('primary')
    const block = button('Block', () => this.#answer(false))
    ignoreTyping(this.#prompt)
    this.#prompt.append(icon('carbon:warning-alt'), this.#question, this.#allow, block)
    this.#host.hidden = true
    this.#prompt.hidden = true
    element.addEventListener('keydown', ({ key }) => key === 'Escape' && this.#answer(false))
  }

  /** In the order in which they stand in the bar. */
  get parts(): HTMLElement[] {
    return [this.#host, this.#prompt]
  }

  act(action: AppAction): void {
    ipc.send('appshell:action', { page: this.#page, action })
  }

  update({ page, outOfScope, host, secure, perm }: AppPageState): void {
    this.#page = page
    this.#host.hidden = !outOfScope || host === ''
    this.#host.textContent = secure ? host : `Not secure \u00b7 ${host}`
    this.#host.title = `This page is outside the app${secure ? '' : ' and not secure'}: ${host}`

    this.#prompt.hidden = !perm
    if (perm && perm.id !== this.#asked) {
      const asker = make('span', 'as-asker', make('bdi', '', perm.host))
      this.#question.replaceChildren(asker, ` wants to ${perm.what}`)
      this.#allow.ariaDisabled = 'true'
      setTimeout(() => (this.#allow.ariaDisabled = null), READING_TIME)
      this.#allow.focus()
    }
    this.#asked = perm?.id
  }

  /** The question has lost the keyboard, and takes it once more when it is next shown. */
  askAgain(): void {
    this.#asked = undefined
  }

  #answer(allow: boolean): void {
    if (this.#asked === undefined || (allow && this.#allow.ariaDisabled)) return
    ipc.send('appshell:permission', { id: this.#asked, allow })
  }
}
