import { make } from '../elements/make.ts'
import { inReadingOrder } from '../util/readingOrder.ts'
import { createAiModel } from './aiModel.ts'
import type { Editor, Panel, TabId } from './editor.ts'
import { createGroups } from './groups.ts'
import { createKnowledge } from './knowledge.ts'
import { createOverview } from './overview.ts'
import { createTryIt } from './tryIt.ts'

const TABS: [id: TabId, label: string, create: (editor: Editor) => Panel][] = [
  ['overview', 'Overview', createOverview],
  ['knowledge', 'Knowledge', createKnowledge],
  ['groups', 'Groups & channels', createGroups],
  ['claude', 'AI model', createAiModel],
  ['try', 'Try it', createTryIt],
]

export function createTabs(editor: Editor) {
  const all = TABS.map(([id, label, create]) => {
    const panel = create(editor)
    const button = make('button', 'corv-sd-tab', label)
    button.addEventListener('click', () => editor.showTab(id))
    Object.assign(button, { type: 'button', id: `bot-tab-${id}`, role: 'tab' })
    Object.assign(panel.element, { id: `bot-panel-${id}`, role: 'tabpanel' })
    button.setAttribute('aria-controls', panel.element.id)
    panel.element.setAttribute('aria-labelledby', button.id)
    return { id, button, panel }
  })
  const bar = make('div', 'corv-sd-tabs', ...all.map(({ button }) => button))
  bar.role = 'tablist'
  bar.addEventListener('keydown', event => {
    const steps: Record<string, number> = { ArrowLeft: -1, ArrowRight: 1 }
    const step = steps[inReadingOrder(event.key)]
    if (!step) return
    event.preventDefault()
    const next = all.at((all.findIndex(({ id }) => id === editor.selected.tab) + step) % all.length)!
    editor.showTab(next.id)
    next.button.focus()
  })

  return {
    bar,
    panels: all.map(({ panel }) => panel),
    /** Marks a tab, and shows its content if there is any. */
    show(shown: TabId, hasContent: boolean): void {
      for (const { id, button, panel } of all) {
        const isShown = id === shown
        button.ariaSelected = String(isShown)
        button.tabIndex = isShown ? 0 : -1
        button.classList.toggle('is-active', isShown)
        panel.element.hidden = !isShown || !hasContent
        if (isShown && hasContent) panel.render()
      }
    },
    focus: () => all.find(({ id }) => id === editor.selected.tab)?.button.focus(),
  }
}
