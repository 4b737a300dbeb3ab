import { COLLECTIONS, type Collection } from '../../messages/sync.ts'
import { type IconName, icon } from '../elements/icon.ts'
import { make } from '../elements/make.ts'
import { switchButton } from '../elements/switchButton.ts'
import { type Block, section } from './block.ts'
import { isBusy, once } from './frame.ts'
import { messageLine } from './parts.ts'
import { ask, status } from './syncStatus.ts'

const TYPES: Record<Collection, [label: string, picture: IconName, note?: string]> = {
  history: ['History', 'carbon:time', 'Clearing history here clears it on your other devices too.'],
  bookmarks: ['Bookmarks', 'carbon:bookmark'],
  tabs: [
    'Open tabs',
    'carbon:application',
    'Other PCs can see the tabs open here. Private tabs are never shared.',
  ],
  settings: [
    'Settings',
    'carbon:settings',
    'Theme, search engine, keyboard shortcuts and similar. Never device-specific settings.',
  ],
  profile: ['Profile look', 'carbon:paint-brush', "This profile's name, color and picture."],
  shortcuts: ['New tab shortcuts', 'carbon:apps'],
  extensions: [
    'Extensions list',
    'carbon:plug',
    'Only Chrome Web Store extensions. Other PCs offer to install them; nothing installs by itself.',
  ],
  pagebot: [
    'Page Reply Bot setup',
    'carbon:chat-bot',
    'Never includes tokens or keys. Changes from other devices need your OK.',
  ],
}

/** What syncs. `onChange` is told of every switch that has been set. */
export function typeSwitches(onChange: (type: Collection) => void): Block {
  const line = messageLine()

  function row(type: Collection) {
    const [label, picture, note] = TYPES[type]
    const key = `type:${type}`
    const toggle = switchButton(key, false, set)
    const name = make('span', '', label)
    name.id = `sync-type-label-${type}`
    toggle.id = `sync-type-${type}`
    toggle.setAttribute('aria-labelledby', name.id)
    const lines = make('span', 'sync-lines', name)
    if (note) {
      const remark = make('small', '', note)
      remark.id = `sync-type-note-${type}`
      toggle.setAttribute('aria-describedby', remark.id)
      lines.append(remark)
    }
    const element = make('div', 'sync-row', icon(picture), lines, toggle)
    element.addEventListener('click', ({ target }) => {
      if (target !== toggle) toggle.click()
    })

    async function set(): Promise<void> {
      const isOn = toggle.ariaChecked !== 'true'
      const answer = await once(key, () => {
        toggle.ariaChecked = String(isOn)
        toggle.ariaBusy = 'true'
        return ask('sync:setTypes', { types: { [type]: isOn } })
      })
      if (!answer) return
      if (!answer.ok) return line.say(answer.error, true)
      line.say(`${label} ${isOn ? 'will sync.' : 'will not sync from now on.'}`)
      onChange(type)
    }

    function update(): void {
      element.hidden = type === 'pagebot' && !status.pagebotAllowed
      if (isBusy(key)) return
      toggle.ariaChecked = String(status.types[type])
      toggle.ariaBusy = 'false'
    }
    return { element, update }
  }

  const rows = COLLECTIONS.map(row)
  return {
    element: section(
      'sync-sec-types',
      'What to sync',
      'carbon:checkmark-outline',
      ...rows.map(({ element }) => element),
      line.element,
    ),
    update() {
      for (const { update } of rows) update()
    },
  }
}
