import { startLanguage } from '../shared/language.ts'
import { settings } from '../shared/settings.ts'
import { heldBackAddress } from './heldBack.ts'

startLanguage()

document.getElementById('continue-button')!.addEventListener('click', () => {
  location.href = 'https://duckduckgo.com/'
})

document.getElementById('ignore-button')!.addEventListener('click', () => {
  const address = heldBackAddress(location.search)
  if (!address) return
  settings.get('phishingWhitelist', stored => {
    settings.set('phishingWhitelist', [...(Array.isArray(stored) ? stored : []), address.hostname])
    // The change leaves by a posted message, which would go with this page.
    settings.onSaved(() => location.assign(address))
  })
})
