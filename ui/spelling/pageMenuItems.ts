import { l } from '../../localization/index.ts'
import type { MenuItem } from '../elements/menu.ts'
import type { PageClick } from '../page/pageMenuSection.ts'
import { ipc } from '../util/ipc.ts'
import { webviews } from '../webviews/webviews.ts'

const MAX_SPELLINGS = 3

/** Words for the clicked one, when its spelling is wrong. */
export async function spellingItems({ tab, editedWord }: PageClick): Promise<MenuItem[]> {
  const spellings = editedWord ? await ipc.invoke('findSpellings', editedWord) : null
  if (!spellings) return []
  const items: MenuItem[] = spellings.slice(0, MAX_SPELLINGS).map(word => ({
    label: word,
    click: () => webviews.call(tab.id, 'replaceMisspelling', word),
  }))
  // What was written in a private tab leaves no trace.
  if (!tab.private) {
    const click = () => ipc.send('addWordToSpellCheckerDictionary', editedWord)
    items.push({ label: l('addToDictionary'), click })
  }
  return items
}
