import { withScheme } from '../../../ext/addresses.ts'
import { engineOfSetting, searchEngines } from '../../../ext/searchEngines/searchEngines.ts'
import { l } from '../../../localization/index.ts'
import { change, follow } from '../change.ts'
import { note, picker, row, textField } from '../controls.ts'
import type { Section } from '../section.ts'

export function searchEngine(): Section {
  const select = picker([...searchEngines.map(engine => engine.name), 'custom'])
  const address = textField(l('customSearchEngineDescription'))
  address.ariaLabel = address.placeholder

  follow('searchEngine', stored => {
    const current = engineOfSetting(stored)
    select.selectedIndex = current.custom ? searchEngines.length : searchEngines.indexOf(current)
    address.value = current.custom ? current.searchURL : ''
    address.hidden = !current.custom
  })

  select.addEventListener('change', () => {
    const chosen = searchEngines[select.selectedIndex]
    address.hidden = chosen !== undefined
    // An address of the user's own is there to be saved once it is typed. The picker takes the focus as it closes.
    if (chosen) change('searchEngine', { name: chosen.name })
    else setTimeout(() => address.focus())
  })
  const save = () => change('searchEngine', { url: address.value })
  address.addEventListener('input', save)
  address.addEventListener('change', () => {
    address.value = withScheme(address.value)
    save()
  })

  return {
    id: 'search-engine',
    heading: l('settingsSearchEngineHeading'),
    icon: 'carbon:search',
    rows: [row(l('settingsDefaultSearchEngine'), select), address, note(l('settingsDDGExplanation'))],
  }
}
