import { button } from '../elements/dialog.ts'
import { field, input, select, setChoices } from '../elements/formControls.ts'
import { make } from '../elements/make.ts'
import { onEnter } from '../elements/textField.ts'
import { ipc, refusal } from '../util/ipc.ts'
import type { Editor, Panel } from './editor.ts'

/** The tab in which people ask the bot as a customer would. */
export function createTryIt(editor: Editor): Panel {
  const group = select()
  const channel = select([
    ['website', 'Website chat'],
    ['messenger', 'Messenger'],
    ['instagram', 'Instagram'],
    ['email', 'Email'],
  ])
  const message = input('text', 'Magkano po ang 4 inch panel?')
  message.ariaLabel = 'Message of a customer'
  onEnter(message, ask)
  const askButton = button('Ask', ask)
  askButton.classList.add('primary')
  const reply = Object.assign(make('div', 'bot-output'), { role: 'status', hidden: true })

  async function ask(): Promise<void> {
    const text = message.value.trim()
    if (!text || askButton.disabled) return
    const outcome = await editor.busy(askButton, 'Asking...', async () => {
      if (editor.isDirty && !(await editor.save())) return undefined
      reply.hidden = false
      reply.classList.remove('is-error')
      reply.textContent = 'Claude is writing a reply...'
      const question = { message: text, group: group.value, channel: channel.value }
      return ipc.invoke('pageBot:test', question).catch(refusal)
    })
    if (!outcome) return
    reply.classList.toggle('is-error', !outcome.ok)
    if (!outcome.ok) {
      reply.textContent = outcome.error
      return
    }
    const { result } = outcome
    if (result.skip) {
      reply.textContent = 'The bot would skip this message: it does not look like it comes from a customer.'
      return
    }
    reply.replaceChildren(make('p', '', result.reply || '(no reply)'))
    if (result.needs_human) {
      reply.append(make('p', 'is-warning', `Hands over to your team: ${result.reason || 'no reason given'}`))
    }
  }

  return {
    element: make(
      'div',
      'bot-panel',
      make(
        'p',
        'corv-sd-muted',
        'Type a message like a customer would. Nothing is sent anywhere. Unsaved changes are saved first.',
      ),
      make('div', 'bot-row', field('Group', group), field('Customer is on', channel)),
      make('div', 'bot-row', message, askButton),
      reply,
    ),
    render() {
      const { groups } = editor.draft
      const chosen = groups.find(({ id }) => id === group.value) ?? groups[0]
      setChoices(
        group,
        groups.map(({ id, name }) => [id, name.trim() || id]),
        chosen?.id,
      )
    },
  }
}
