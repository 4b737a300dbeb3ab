import type { Browser } from './browser.ts'

const MENU = `[...document.querySelectorAll('.menu')].at(-1)`

/** The items of the open menu, or of its open submenu, with their keys: "New Tab Ctrl+T". */
export async function menuItems({ evaluate, until }: Browser): Promise<string[]> {
  await until(`document.querySelector('.menu')`)
  return evaluate(
    `[...${MENU}.querySelectorAll('.menu-item')].map(item => [...item.querySelectorAll('span')].map(part => part.textContent).join(' '))`,
  )
}

/** Clicks the item with this label in the open menu. */
export async function choose(browser: Browser, label: string): Promise<void> {
  const item = `[...document.querySelectorAll('.menu-item')].find(item => item.querySelector('.menu-label').textContent === ${JSON.stringify(label)})`
  await browser.until(`${item}?.setAttribute('data-wanted', '') === undefined && ${item}`)
  await browser.click('.menu-item[data-wanted]')
}
