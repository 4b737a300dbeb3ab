import { type FilteringSettings, hostsIn, readFiltering } from '../../../ext/settings/filtering.ts'
import { insertMarkup } from '../../../localization/bind.ts'
import { l, userLanguage } from '../../../localization/index.ts'
import { links } from '../../../localization/links.ts'
import { settings } from '../../shared/settings.ts'
import { change, follow } from '../change.ts'
import { checkBox, note, row } from '../controls.ts'
import type { Section } from '../section.ts'

const COMPACT_ABOVE = 50_000
const LEVELS = [0, 1, 2] as const

const followFiltering = (show: (filtering: FilteringSettings) => void) =>
  follow('filtering', stored => show(readFiltering(stored)))

function changeFiltering(edit: (before: FilteringSettings) => Partial<FilteringSettings>): void {
  settings.get('filtering', stored => {
    const before = readFiltering(stored)
    change('filtering', { ...before, ...edit(before) })
  })
}

function blockedCount(): HTMLElement {
  const sentence = note('')
  sentence.id = 'blocked-count'
  insertMarkup(sentence, 'settingsBlockedRequestCount')
  follow('filteringBlockedCount', stored => {
    const count = typeof stored === 'number' ? stored : 0
    const format: Intl.NumberFormatOptions =
      count > COMPACT_ABOVE ? { notation: 'compact', maximumSignificantDigits: 4 } : {}
    sentence.querySelector('strong')!.textContent = count.toLocaleString(userLanguage, format)
  })
  return sentence
}

function exceptionBox(): HTMLElement {
  const hosts = document.createElement('textarea')
  hosts.className = 'field'
  hosts.dir = 'ltr'
  hosts.spellcheck = false
  followFiltering(({ exceptionDomains }) => {
    hosts.value = exceptionDomains.map(host => `${host}, `).join('')
  })
  hosts.addEventListener('input', () => {
    changeFiltering(() => ({ exceptionDomains: hostsIn(hosts.value) }))
  })
  const label = document.createElement('label')
  label.append(l('settingsContentBlockingExceptions'), hosts)

  const help = document.createElement('a')
  help.href = links.filterRules
  help.textContent = l('settingsCustomizeFiltersLink')

  const box = document.createElement('div')
  box.className = 'exceptions'
  box.append(label, help)
  return box
}

function levels(): HTMLElement {
  const exceptions = exceptionBox()
  const radios = LEVELS.map(blockingLevel => {
    const radio = document.createElement('input')
    radio.type = 'radio'
    radio.name = 'blockingLevel'
    radio.value = String(blockingLevel)
    radio.addEventListener('change', () => {
      changeFiltering(() => ({ blockingLevel }))
      updateBlockingLevelUI(blockingLevel)
    })
    return radio
  })
  const labels = LEVELS.map(level => {
    const label = document.createElement('label')
    label.append(radios[level]!, l(`settingsContentBlockingLevel${level}`))
    return label
  })

  function updateBlockingLevelUI(level: number): void {
    radios[level]!.checked = true
    exceptions.hidden = level === 0
    // Moved without need, the box would lose the keyboard.
    if (labels[level]!.nextSibling !== exceptions) labels[level]!.after(exceptions)
  }

  const group = document.createElement('div')
  group.className = 'blocking-levels'
  group.role = 'radiogroup'
  group.ariaLabel = l('settingsPrivacyHeading')
  group.append(...labels)
  followFiltering(({ blockingLevel }) => updateBlockingLevelUI(blockingLevel))
  return group
}

function contentTypeRow(type: string, label: string): HTMLElement {
  const box = checkBox()
  box.name = type
  followFiltering(({ contentTypes }) => {
    box.checked = contentTypes.includes(type)
  })
  box.addEventListener('change', () =>
    changeFiltering(({ contentTypes }) => {
      const others = contentTypes.filter(each => each !== type)
      return { contentTypes: box.checked ? [...others, type] : others }
    }),
  )
  return row(label, box)
}

export function contentBlocking(): Section {
  return {
    id: 'content-blocking',
    heading: l('settingsPrivacyHeading'),
    icon: 'carbon:manage-protection',
    rows: [
      blockedCount(),
      levels(),
      contentTypeRow('script', l('settingsBlockScriptsToggle')),
      contentTypeRow('image', l('settingsBlockImagesToggle')),
    ],
  }
}
