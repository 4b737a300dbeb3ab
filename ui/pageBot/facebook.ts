import { links } from '../../localization/links.ts'
import { link } from '../elements/dialogParts.ts'
import { field, input } from '../elements/formControls.ts'
import { make } from '../elements/make.ts'
import type { EditedGroup } from './draft.ts'
import type { GroupEditor } from './editor.ts'
import { bind, helpBox, tokenField, withBold } from './parts.ts'

/** The Page whose messages a group answers, on Messenger and Instagram. */
export function createFacebook({ editor, currentGroup }: GroupEditor) {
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
