import { tabs } from '../tabState/tabState.ts'
import { tabRecord } from '../webviews/webviews.ts'

/** No search engine hears of what is typed in a private tab, or of what can become "ada:secret@host". */
export const mayAskEngine = (typed: string): boolean =>
  !/^\S+:\S+$/.test(typed) && !tabRecord(tabs.getSelected())?.private
