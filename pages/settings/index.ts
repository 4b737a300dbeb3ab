import { chooseWithTab } from '../../ext/listKeys.ts'
import { l } from '../../localization/index.ts'
import { startLanguage } from '../shared/language.ts'
import { settings } from '../shared/settings.ts'
import { followTheme } from '../shared/theme.ts'
import { followRestartBanner } from './restartBanner.ts'
import type { Section } from './section.ts'
import { sections } from './sections.ts'

followTheme()
startLanguage()
chooseWithTab()
document.title = `${l('settingsPreferencesHeading')} | Corvella`

settings.onLoad(() => {
  for (const section of sections.map(draw => draw())) {
    const element = drawSection(section)
    document.getElementById('sections')!.append(element)
    document.getElementById('contents')!.append(drawEntry(section, element))
  }
  followRestartBanner()
})

// A field is stored as the user leaves it, which quitting the browser does not count as.
addEventListener('beforeunload', () => {
  if (document.activeElement instanceof HTMLInputElement) document.activeElement.blur()
})

function drawSection({ id, heading, rows }: Section): HTMLElement {
  const section = document.createElement('section')
  section.id = id
  const title = document.createElement('h2')
  title.id = `${id}-heading`
  title.textContent = heading
  section.setAttribute('aria-labelledby', title.id)
  const card = document.createElement('div')
  card.className = 'card'
  card.append(...rows)
  section.append(title, card)
  return section
}

function drawEntry({ id, heading, icon }: Section, section: HTMLElement): HTMLElement {
  const entry = document.createElement('a')
  entry.href = `#${id}`
  const picture = document.createElement('i')
  picture.className = `i ${icon}`
  picture.ariaHidden = 'true'
  entry.append(picture, heading)
  entry.addEventListener('click', event => {
    // Following the link would fill the tab's history with places of one page.
    event.preventDefault()
    section.scrollIntoView()
  })
  return entry
}
