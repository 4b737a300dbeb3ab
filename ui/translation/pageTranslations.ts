import { getCurrentLanguage } from '../../localization/index.ts'
import { ipc } from '../util/ipc.ts'
import { statistics } from '../windows/statistics.ts'
import { listLanguages } from './languages.ts'

/** Has a tab's page translated on this computer. No menu offers it: only the window's developer console reaches it. */
export const pageTranslations = {
  getLanguageList: () => listLanguages(navigator.languages, getCurrentLanguage()),

  translateInto(tabId: string, lang: string): void {
    statistics.incrementValue(`translatePage.${lang}`)
    ipc.send('translatePage', { tabId, lang })
  },

  initialize(): void {
    Object.assign(globalThis, { pageTranslations })
  },
}
