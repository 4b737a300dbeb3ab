import type { Channel } from '../../messages/pageBot.ts'
import { checkBox } from '../elements/formControls.ts'
import { make } from '../elements/make.ts'
import type { GroupEditor } from './editor.ts'
import { createFacebook } from './facebook.ts'
import { createGmail } from './gmail.ts'
import { createSites } from './sites.ts'

/** The three boxes of a group's channels; what belongs to one is shown while it is on. */
export function createChannels(parts: GroupEditor): { element: HTMLElement; render(): void } {
  const boxes = [
    {
      title: 'Facebook Page',
      switches: { messenger: 'Messenger', instagram: 'Instagram' },
      ...createFacebook(parts),
    },
    { title: 'Websites', switches: { website: 'Answer the live chat' }, ...createSites(parts) },
    { title: 'Gmail', switches: { email: 'Answer customer emails' }, ...createGmail(parts) },
  ].map(box => {
    const switches = (Object.entries(box.switches) as [Channel, string][]).map(([channel, caption]) => {
      const element = checkBox(caption, false, isOn => {
        parts.change(({ channels }) => {
          channels[channel] = isOn
        })
        updateChannelBodies()
      })
      return { channel, element, control: element.querySelector('input')! }
    })
    const head = make(
      'header',
      'bot-row',
      make('strong', '', box.title),
      ...switches.map(({ element }) => element),
    )
    return { ...box, switches, element: make('section', 'bot-card', head, box.body) }
  })

  function updateChannelBodies(): void {
    for (const { body, switches } of boxes) body.hidden = !switches.some(({ control }) => control.checked)
  }

  return {
    element: make('div', 'bot-channels', ...boxes.map(({ element }) => element)),
    render() {
      const group = parts.currentGroup()
      if (!group) return
      for (const { switches, render } of boxes) {
        for (const { channel, control } of switches) control.checked = group.channels[channel]
        render(group)
      }
      updateChannelBodies()
    },
  }
}
