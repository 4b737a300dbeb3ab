import { historySteps } from '../../ext/history/steps.ts'
import { throttle } from '../../ext/timing.ts'
import { onSelectedTab, tabs, tasks } from '../tabState/tabState.ts'
import { swallow } from '../util/debug.ts'
import { webviews } from '../webviews/webviews.ts'

const group = document.getElementById('toolbar-navigation-buttons') as HTMLElement
const back = document.getElementById('back-button') as HTMLButtonElement
const forward = document.getElementById('forward-button') as HTMLButtonElement
const tabList = document.getElementById('tabs-inner') as HTMLElement

async function showSteps(tabId: string): Promise<void> {
  const history = await webviews.getNavigationHistory(tabId).catch(swallow)
  // The answer for a tab that was left meanwhile must not reach the buttons.
  if (!history || tabId !== tabs.getSelected()) return
  const canGoForward = historySteps.forward(history) !== 0
  back.disabled = historySteps.back(history) === 0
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
    showSteps(selected)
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
    // A page can give itself new addresses without end, and each answer holds all that are in its history.
    const updateSoon = throttle(navigationButtons.update)
    for (const event of ['did-navigate', 'did-navigate-in-page', 'history-changed'] as const)
      webviews.bindEvent(event, updateSoon)
  },
}
