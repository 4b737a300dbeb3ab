import { bindStrings } from '../../localization/bind.ts'
import { setLanguage } from '../../localization/index.ts'

/** Before a page looks up its first text. The engine tells every page the language of the interface. */
export function startLanguage(): void {
  setLanguage(navigator.language)
  bindStrings(document)
}
