import { links } from '../../localization/links.ts'
import type { Channel } from '../../messages/pageBot.ts'
import { checkBox, field, input } from '../agent/controls.ts'
import { make } from '../elements/make.ts'
import type { EditedGroup } from './draft.ts'
import type { Editor } from './editor.ts'
import { createGmail } from './gmail.ts'
import { bind, helpBox, link, tokenField, withBold } from './parts.ts'
import { createSites } from './sites.ts'

/** The group editor, as its parts see it. */
export interface GroupEditor {
  editor: Editor
  currentGroup(): EditedGroup | undefined
  change(edit: (group: EditedGroup) => void): void
}

function createFacebook({ editor, currentGroup }: GroupEditor) {
  const pageId = input('text', 'e.g. 102938475610293')
  pageId.inputMode = 'numeric'
  const showPageId = bind(pageId, currentGroup, 'page_id')
  const { element: token, explain } = tokenField()
  const showToken = bind(token, currentGroup, 'page_token')
  const help = helpBox(
    "How do I get this Page's ID and access token?",
    [
      'Open ',
      link('Meta for Developers', () => editor.openHelp(links.metaApps)),
      " with the Facebook account that manages this business's Page.",
    ],
    withBold('Create an app of type *Business* (one app can hold all your Pages), then add *Messenger*.'),
    withBold("Under *Access tokens*, click *Add or remove Pages* and select this group's Page."),
    withBold(
      'Click *Generate token* next to the Page and copy it. The number next to the Page name is its *Page ID*.',
    ),
    withBold(
      "For Instagram: switch the Instagram account to *professional*, link it to this Page (Page settings, *Linked accounts*), turn on *Connected tools* in Instagram's message settings, and add *instagram_basic* + *instagram_manage_messages* to the app before generating the token.",
    ),
    withBold(
      'To answer everyone, request *Advanced Access* for *pages_messaging* (and *instagram_manage_messages*) in *App Review*.',
    ),
  )
  return {
    body: make('div', 'bot-channel-body', help, field('Page ID', pageId), field('Page access token', token)),
    render({ id }: EditedGroup): void {
      showPageId()
      showToken()
      explain(editor.status.pageTokensSaved.includes(id), "Paste this Page's access token")
    },
  }
}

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
