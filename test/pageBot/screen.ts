import { type Browser, keepTrying } from '../support/browser.ts'
import { choose } from '../support/menu.ts'
import { becomes } from '../support/wait.ts'

export const SCREEN = '#page-bot-settings'

/** Marks the one element in the screen, or in what lies above it, that a script finds, and brings it into sight. */
async function mark({ evaluate }: Browser, what: string, find: string): Promise<string> {
  await keepTrying(what, () =>
    evaluate<boolean>(`(() => {
      document.querySelector('[data-wanted]')?.removeAttribute('data-wanted')
      const dialog = [...document.querySelectorAll('dialog:modal')].at(-1)
      const shown = selector => [...dialog.querySelectorAll(selector)].filter(each => each.checkVisibility())
      const element = ${find}
      element?.scrollIntoView({ block: 'center' })
      element?.setAttribute('data-wanted', '')
      return Boolean(element)
    })()`),
  )
  return '[data-wanted]'
}

/** Clicks the button, tab, entry or box that begins with this text. */
export async function press(browser: Browser, text: string): Promise<void> {
  const find = `shown('button:enabled, label:has(:is([type="checkbox"], [type="radio"])), summary')
    .find(each => each.textContent.trim().startsWith(${JSON.stringify(text)}))`
  await browser.click(await mark(browser, text, find))
}

/** Types into the field with this name, in place of what it holds. */
export async function fill(browser: Browser, label: string, text: string): Promise<void> {
  const name = JSON.stringify(label)
  const find = `shown('input, textarea').find(each => (each.labels[0]?.textContent ?? each.ariaLabel) === ${name})`
  await browser.click(await mark(browser, label, find))
  browser.press('ctrl+a')
  browser.type(text)
  await browser.until(`document.activeElement.value === ${JSON.stringify(text)}`)
}

export const textOf = (browser: Browser, selector: string): Promise<string | undefined> =>
  browser.evaluate(`document.querySelector(${JSON.stringify(`${SCREEN} ${selector}`)})?.textContent`)

/** Waits for a sentence at the foot of the screen. */
export const says = (browser: Browser, text: string): Promise<void> =>
  becomes(() => textOf(browser, '.bot-message'), text)

export const isLoaded = (browser: Browser): Promise<void> =>
  browser.until(`document.querySelector('${SCREEN} .bot-pill')?.textContent &&
    !document.querySelector('${SCREEN} .bot-message').textContent`)

export async function openScreen(browser: Browser): Promise<void> {
  await browser.click('#menu-button')
  await choose(browser, 'Page Reply Bot...')
  await isLoaded(browser)
}
