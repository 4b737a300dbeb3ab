import { links } from '../../localization/links.ts'
import type { GmailOutcome } from '../../messages/pageBot.ts'
import { button } from '../elements/dialog.ts'
import { link } from '../elements/dialogParts.ts'
import { field, input } from '../elements/formControls.ts'
import { make } from '../elements/make.ts'
import { ipc, refusal } from '../util/ipc.ts'
import type { EditedGroup } from './draft.ts'
import type { GroupEditor } from './editor.ts'
import { bind, helpBox, withBold } from './parts.ts'

const CONNECT = "Connect this group's Gmail"

/** The inbox that a group answers. The main process keeps the sign-in of each group. */
export function createGmail({ editor, currentGroup }: GroupEditor) {
  const status = Object.assign(make('p', 'corv-sd-muted'), { role: 'status' })
  const fileButton = button('Choose Google file', gmailFile)
  const connectButton = button(CONNECT, gmailConnect)
  const disconnectButton = button('Disconnect', gmailDisconnect)
  const query = input('text', 'Gmail search, e.g. to:sales@shop.example')
  const showQuery = bind(query, () => currentGroup()?.gmail, 'query')
  let isConnecting = false

  function renderGmail(): void {
    const { credentials, accounts } = editor.status.gmail
    const inbox = accounts[currentGroup()?.id ?? '']
    const next = credentials
      ? `Google file added. Click "${CONNECT}".`
      : 'Not connected. Follow the steps above.'
    status.textContent = inbox ? `Connected to ${inbox}.` : next
    status.classList.toggle('is-success', inbox !== undefined)
    connectButton.disabled = !credentials || isConnecting
    disconnectButton.hidden = !inbox
  }

  async function ask<Fields>(request: Promise<GmailOutcome<Fields>>): Promise<GmailOutcome<Fields>> {
    const outcome: GmailOutcome<Fields> = await request.catch(refusal)
    if (outcome.state) editor.status.gmail = outcome.state
    renderGmail()
    return outcome
  }

  async function gmailFile(): Promise<void> {
    const outcome = await ask(ipc.invoke('pageBot:gmailFile'))
    if (!outcome.ok) editor.say(outcome.error, true)
    else if (editor.status.gmail.credentials) editor.say("Google file added. Now connect each group's Gmail.")
  }

  async function gmailConnect(): Promise<void> {
    if (!(await editor.save())) return
    const group = currentGroup()
    if (!group) return
    const name = group.name || 'this group'
    editor.say(
      `Your browser is opening Google sign-in. Choose ${name}'s inbox and click Allow (waiting up to 5 minutes)...`,
    )
    isConnecting = true
    const outcome = await editor.busy(connectButton, 'Waiting for Google...', () =>
      ask(ipc.invoke('pageBot:gmailConnect', group.id)),
    )
    isConnecting = false
    if (outcome.ok) editor.say(`Gmail connected for ${group.name}: ${outcome.email}`)
    else editor.say(`Gmail was not connected: ${outcome.error}`, true)
  }

  async function gmailDisconnect(): Promise<void> {
    const group = currentGroup()
    if (!group) return
    const outcome = await editor.busy(disconnectButton, 'Disconnecting...', () =>
      ask(ipc.invoke('pageBot:gmailDisconnect', group.id)),
    )
    if (!outcome.ok) return editor.say(`Gmail was not disconnected: ${outcome.error}`, true)
    editor.say(
      `Gmail disconnected for ${group.name}. You can also remove access at ${links.googleConnections}.`,
    )
  }

  const page = (name: string, address: string) => link(name, () => editor.openHelp(address))
  const help = helpBox(
    "How do I connect this group's Gmail?",
    [
      'Once for all groups: in ',
      page('Google Cloud', links.googleProject),
      ' create a project, enable the ',
      page('Gmail API', links.gmailApi),
      ', set up ',
      page('Google Auth Platform', links.googleAuth),
      ' (External, add each inbox as a test user), create a Desktop app client in ',
      page('Clients', links.googleClients),
      ', download its JSON, and click ',
      make('strong', '', 'Choose Google file'),
      '.',
    ],
    withBold(
      `Then for this group: click *${CONNECT}*, sign in with this business's inbox and click *Allow*. Each group can connect a different inbox.`,
    ),
    ["In draft mode, replies wait in that inbox's Drafts, inside each email thread."],
  )
  return {
    body: make(
      'div',
      'bot-channel-body',
      help,
      status,
      make('div', 'bot-row', fileButton, connectButton, disconnectButton),
      field('Which emails (optional)', query),
    ),
    render(_group: EditedGroup): void {
      showQuery()
      renderGmail()
    },
  }
}
