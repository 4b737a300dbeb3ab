import type { AgentQuestions, UiRequest } from '../../messages/agent.ts'
import { searchbar } from '../searchbar/searchbar.ts'
import { tabs, tasks } from '../tabState/tabState.ts'
import { browserUI } from '../tabs/browserUI.ts'
import { webviews } from '../webviews/webviews.ts'

type Answer = AgentQuestions['agent:ui-request']['answer']

/** Without an address the address editor opens. */
export function openTab(url: string): string {
  const id = tabs.add(url ? { url } : {})
  browserUI.addTab(id, { enterEditMode: !url })
  return id
}

/** Loads an address as if it had been typed. Never in a tab that was selected after the agent asked. */
export function loadForAgent(url: string, tabId: string | undefined): void {
  if (tabId === undefined || tabId === tabs.getSelected()) {
    searchbar.events.emit('url-selected', { url, background: false })
  } else {
    webviews.update(tabId, url)
  }
}

function act({ action, data }: UiRequest): Answer {
  switch (action) {
    case 'list-tabs':
      return tabs.get().map(({ id, title, url, pinned }) => ({
        id,
        title: title ?? '',
        url: url ?? '',
        selected: id === tabs.getSelected(),
        pinned: pinned === true,
      }))
    case 'switch-tab':
      if (!tabs.has(data.id)) return false
      browserUI.switchToTab(data.id)
      return true
    case 'close-tab':
      if (!tabs.has(data.id) && !data.inAnyTask) return false
      browserUI.closeTab(data.id, { isAsked: false })
      return true
    case 'new-tab':
      return openTab(data.url)
    case 'open-tab': {
      const id = tabs.add({ url: data.url })
      browserUI.addTab(id, { enterEditMode: false, openInBackground: data.inBackground })
      return id
    }
    case 'show-tab': {
      const task = tasks.getTaskContainingTab(data.id)
      if (!task) return false
      browserUI.switchToTask(task.id)
      browserUI.switchToTab(data.id)
      return true
    }
  }
}

/** Does with the shown task's tabs what the main process asks for. */
export function answerUiRequest(request: UiRequest): Answer {
  try {
    return act(request) ?? null
  } catch (error) {
    console.warn('agent ui request failed', error)
    return null
  }
}
