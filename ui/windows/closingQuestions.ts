import type { MessageBoxOptions } from '../../messages/windows/windows.ts'
import { showMessageBox } from '../elements/messageBox.ts'
import { webviews } from '../webviews/webviews.ts'

let latest: Promise<number> | undefined
let giveWay = () => {}

/**
 * The keys that close a tab, the window and the program can follow one another at once. Of their questions one stands at a
 * time: that about a page waits for the others, which are about more and take its place as if the user had cancelled it.
 */
export const closingQuestions = {
  async allAnswered(): Promise<void> {
    for (let known: typeof latest; known !== latest; ) {
      known = latest
      await known
    }
  },

  async ask(options: MessageBoxOptions): Promise<number> {
    if (options.isAboutPage) await closingQuestions.allAnswered()
    else giveWay()
    const over = new AbortController()
    giveWay = () => over.abort()
    latest = showMessageBox(options, over.signal)
    const answer = await latest
    if (answer !== 0) webviews.focusUnlessTaken()
    return answer
  },
}
