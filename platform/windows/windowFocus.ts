import { swallow } from '../debug.ts'

/** The keyboard is nobody's for a moment when it goes from the interface to a page of the same window. */
const SETTLES = 40

/** Whether a window has the keyboard, which its interface or a tab's page in it can have. */
export class WindowFocus {
  /** Settles when all that the interface has to tell has come. */
  readonly #hearInterface: () => Promise<unknown> | undefined
  readonly #onChange: (isHere: boolean) => void
  readonly #pages = new Set<unknown>()
  #isInInterface = false
  #isHere = false
  #isOver = false
  #timer: NodeJS.Timeout | undefined

  constructor(hearInterface: () => Promise<unknown> | undefined, onChange: (isHere: boolean) => void) {
    this.#hearInterface = hearInterface
    this.#onChange = onChange
  }

  get isHere(): boolean {
    return this.#isHere
  }

  setPage(page: unknown, hasFocus: boolean): void {
    if (hasFocus) this.#pages.add(page)
    else this.#pages.delete(page)
    this.#update()
  }

  setInterface(hasFocus: boolean, isInTab: boolean): void {
    this.#isInInterface = hasFocus
    // A tab's first, empty page does not tell that it has the keyboard.
    if (!isInTab) this.#update()
  }

  end(): void {
    this.#isOver = true
    clearTimeout(this.#timer)
  }

  get #isAnywhere(): boolean {
    return this.#isInInterface || this.#pages.size > 0
  }

  #update(): void {
    clearTimeout(this.#timer)
    if (this.#isAnywhere === this.#isHere) return
    if (this.#isAnywhere) this.#change(true)
    else this.#timer = setTimeout(() => this.#checkLoss(), SETTLES)
  }

  /** On a busy computer the interface tells late that it has the focus from a page, but still before it answers. */
  async #checkLoss(): Promise<void> {
    await this.#hearInterface()?.catch(swallow)
    if (this.#isHere && !this.#isAnywhere && !this.#isOver) this.#change(false)
  }

  #change(isHere: boolean): void {
    this.#isHere = isHere
    this.#onChange(isHere)
  }
}
