import { CHANNELS } from '../../messages/pageBot.ts'
import { link } from '../elements/dialogParts.ts'
import { make } from '../elements/make.ts'
import { CHANNEL_NAMES } from './activity.ts'
import type { EditedGroup } from './draft.ts'
import type { Editor } from './editor.ts'

function placesOf(group: EditedGroup, inbox: string | undefined): Record<string, string[]> {
  const sites = group.websites.map(({ name, url }) => `${name} (${url})`)
  return {
    messenger: [group.page_id ? `Page ${group.page_id}` : 'no Page ID yet'],
    instagram: [group.page_id ? `linked to Page ${group.page_id}` : 'no Page ID yet'],
    website: sites.length > 0 ? sites : ['no websites added'],
    email: [inbox ?? 'not connected'],
  }
}

/** A card for each group, with unsaved edits, so that people see at once what they have set up. */
export function renderWhere({ draft, status, selected, showTab }: Editor): HTMLElement[] {
  return draft.groups.map(group => {
    const name = group.name || group.id
    const places = placesOf(group, status.gmail.accounts[group.id])
    const rows = CHANNELS.flatMap(channel => {
      const isOn = group.channels[channel]
      return (isOn ? places[channel]! : ['off']).map(detail =>
        make(
          'li',
          `bot-place${isOn ? ' is-on' : ''}`,
          make('span', '', CHANNEL_NAMES[channel]!),
          make('span', '', detail),
        ),
      )
    })
    const setUp = link('Set up', () => {
      selected.group = group.id
      showTab('groups')
    })
    const business = make('small', '', `answers as ${group.business_name || name}`)
    const head = make('header', '', make('strong', '', name), business, setUp)
    return make('section', 'bot-card', head, make('ul', '', ...rows))
  })
}
