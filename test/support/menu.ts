import type { Browser, BrowserWindow } from './browser.ts'

const MENU = `[...document.querySelectorAll('.menu')].at(-1)`

/** The items of the open menu, or of its open submenu, with their keys: "New Tab Ctrl+T". */
export async function menuItems({ evaluate, until }: Browser): Promise<string[]> {
  await until(`document.querySelector('.menu')`)
  return evaluate(
    `[...${MENU}.querySelectorAll('.menu-item')].map(item => [...item.querySelectorAll('span')].map(part => part.textContent).join(' '))`,
  )
}

/** Clicks the item with this label in the open menu or its open submenu. */
export async function choose(browser: BrowserWindow, label: string): Promise<void> {
  await browser.until(`(() => {
    const items = [...document.querySelectorAll('.menu-item')]
    for (const item of items) item.dataset.label = item.querySelector('.menu-label').textContent
    return items.some(item => item.dataset.label === ${JSON.stringify(label)})
  })()`)
  await browser.click(`.menu-item[data-label=${JSON.stringify(label)}]`)
}
