import { onSelectedTab, tabs, tasks } from '../tabState/tabState.ts'
import { swallow } from '../util/debug.ts'
import { webviews } from '../webviews/webviews.ts'

const group = document.getElementById('toolbar-navigation-buttons') as HTMLElement
const back = document.getElementById('back-button') as HTMLButtonElement
const forward = document.getElementById('forward-button') as HTMLButtonElement
const tabList = document.getElementById('tabs-inner') as HTMLElement

/** The answer for a tab that was left meanwhile must not reach the buttons. */
async function stillFor(tabId: string, question: Promise<boolean | undefined>): Promise<boolean | undefined> {
  const answer = await question.catch(swallow)
  return tabId === tabs.getSelected() ? answer : undefined
}

async function updateBack(tabId: string): Promise<void> {
  const canGoBack = await stillFor(tabId, webviews.canGoBack(tabId))
  if (canGoBack !== undefined) back.disabled = !canGoBack
}

async function updateForward(tabId: string): Promise<void> {
  const canGoForward = await stillFor(tabId, webviews.canGoForward(tabId))
  if (canGoForward === undefined) return
  forward.disabled = !canGoForward
  group.classList.toggle('can-go-forward', canGoForward)
}

export const navigationButtons = {
  update(): void {
    const selected = tabs.getSelected()
    if (selected === null || !tabs.get(selected)?.url) {
      back.disabled = true
      forward.disabled = true
      return
    }
    updateBack(selected)
    updateForward(selected)
  },

  initialize(): void {
    back.addEventListener(
      'click',
      onSelectedTab(tabId => void webviews.goBackIgnoringRedirects(tabId).catch(swallow)),
    )
    forward.addEventListener('click', onSelectedTab(webviews.goForward))
    // A list that fits needs no scrolling, and its scroll bar would flash as the pointer passes.
    group.addEventListener('mouseenter', () => {
      tabList.classList.toggle('disable-scroll', tabList.scrollWidth <= tabList.clientWidth)
    })
    group.addEventListener('mouseleave', () => tabList.classList.remove('disable-scroll'))

    tasks.on('tab-selected', navigationButtons.update)
    for (const event of ['did-navigate', 'did-navigate-in-page', 'history-changed'] as const)
      webviews.bindEvent(event, navigationButtons.update)
  },
}
