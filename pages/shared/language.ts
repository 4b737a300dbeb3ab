import { bindStrings } from '../../localization/bind.ts'
import { isTranslated, loadLanguage, setLanguage } from '../../localization/index.ts'

// The engine tells every page the language of the interface. What imports this module waits for the texts.
if (isTranslated(navigator.language)) {
  // A script that waits no longer holds back the first frame, which would show the page without its texts.
  document.documentElement.hidden = true
  await loadLanguage(navigator.language, new URL('/', import.meta.url)).catch(console.error)
  document.documentElement.hidden = false
} else {
  setLanguage(navigator.language)
}

/** Fills in the texts that the page's markup names. */
export function startLanguage(): void {
  bindStrings(document)
}
