import { appliesTo } from '../../ext/userscripts/patterns.ts'
import { l } from '../../localization/index.ts'
import type { UserscriptInfo } from '../../messages/userscripts.ts'
import { tabEditor } from '../navbar/tabEditor.ts'
import { searchbarPlugins } from '../searchbar/searchbarPlugins.ts'
import { bangsPlugin } from '../searchbarPlugins/bangsPlugin.ts'
import { tabs } from '../tabState/tabState.ts'
import { swallow } from '../util/debug.ts'
import { ipc } from '../util/ipc.ts'
import { statistics } from '../windows/statistics.ts'

let scripts: UserscriptInfo[] = []

const named = (start: string) =>
  scripts.filter(({ name }) => name.toLowerCase().startsWith(start.toLowerCase()))

/** Who asks for a script by its name wants it on this page, whatever its patterns say. */
function runByName({ file }: UserscriptInfo): void {
  const tabId = tabs.getSelected()
  if (tabId !== null) ipc.send('runUserscript', { tabId, file, mustMatch: false })
}

function listScripts(text: string): void {
  for (const [index, script] of named(text).entries()) {
    searchbarPlugins.addResult('bangs', {
      icon: 'carbon:script',
      title: script.name,
      fakeFocus: index === 0 && text !== '',
      click() {
        tabEditor.hide()
        runByName(script)
      },
    })
  }
}

/** Offers the user's scripts to be run by hand. The main process reads them, and runs them as pages load. */
export const userscripts = {
  getMatchingScripts: (url: string): UserscriptInfo[] =>
    scripts.filter(({ options }) => appliesTo(options, url)),

  initialize(): void {
    const take = (list: UserscriptInfo[]) => {
      scripts = list
    }
    ipc.on('userscriptsChanged', take)
    ipc.invoke('getUserscripts').then(take, swallow)
    statistics.registerGetter('userscriptCount', () => scripts.length)

    bangsPlugin.registerCustomBang({
      phrase: '!run',
      snippet: l('runUserscript'),
      showSuggestions: text => () => listScripts(text),
      fn(text) {
        const [script] = text ? named(text) : []
        if (script) runByName(script)
      },
    })
  },
}
