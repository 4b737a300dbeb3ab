import { type AgentTask, MAX_IMAGES } from '../../messages/agent.ts'
import { type IconName, icon } from '../elements/icon.ts'
import { iconButton } from '../elements/iconButton.ts'
import { make } from '../elements/make.ts'
import { ipc } from '../util/ipc.ts'
import { log } from './log.ts'

interface Attachment {
  dataUrl: string
  label: string
}

const MAX_LABEL = 120

let attachments: Attachment[] = []
let lastRequest: AgentTask | undefined
let isRunning = false
/** A stopped task finishes its step first, for up to some seconds. What is sent meanwhile goes out after it. */
let isStopping = false
let isWaiting = false
let onSend = () => {}

const attachBar = make('div', 'agent-attach-bar')
Object.assign(attachBar, { role: 'group', ariaLabel: 'Attached screenshots', hidden: true })

const input = make('textarea', 'agent-input')
Object.assign(input, { rows: 3, dir: 'auto', placeholder: 'Tell the agent what to do on this page...' })

const sendButton = make('button', 'icon-button agent-send', icon('carbon:send-alt'))
sendButton.title = 'Send'

const form = make('form', 'agent-composer', input, sendButton)

function chip(attachment: Attachment): HTMLElement {
  const picture = Object.assign(make('img'), { src: attachment.dataUrl, alt: '' })
  const remove = iconButton('carbon:close', 'Remove', () => {
    setAttachments(attachments.filter(other => other !== attachment))
    input.focus()
  })
  remove.ariaLabel = `Remove ${attachment.label}`
  return make('div', 'agent-attach-chip', picture, make('span', '', attachment.label), remove)
}

function setAttachments(all: Attachment[]): void {
  attachments = all
  attachBar.replaceChildren(...all.map(chip))
  attachBar.hidden = all.length === 0
}

function draw(name: IconName, title: string): void {
  sendButton.title = title
  sendButton.replaceChildren(icon(name))
}

function drawButton(): void {
  if (isWaiting) draw('carbon:time', 'Sent as soon as the task before has stopped')
  else if (isRunning) draw('carbon:stop-filled-alt', 'Stop')
  else draw('carbon:send-alt', 'Send')
}

function setWaiting(waits: boolean): void {
  isWaiting = waits
  drawButton()
}

function submit(): void {
  if (isRunning) {
    ipc.send('agent:stop')
    isStopping = true
    // The next message is what the user thinks of now.
    input.focus()
    return
  }
  const images = attachments.map(({ dataUrl }) => dataUrl)
  const { length } = images
  const text = input.value.trim() || (length > 0 ? 'Look at the attached screenshot.' : '')
  if (!text) return
  onSend()
  input.value = ''
  log.add('user', length > 0 ? `${text} [${length} screenshot${length > 1 ? 's' : ''} attached]` : text)
  setAttachments([])
  lastRequest = length > 0 ? { text, images } : { text }
  ipc.send('agent:run', lastRequest)
}

form.addEventListener('submit', event => {
  event.preventDefault()
  submit()
})
input.addEventListener('keydown', event => {
  if (event.key !== 'Enter' || event.shiftKey || event.isComposing) return
  event.preventDefault()
  // A key that is held would stop the task that it has just sent.
  if (event.repeat) return
  if (isStopping) setWaiting(true)
  else submit()
})
// Who writes on has not finished the message.
input.addEventListener('input', () => setWaiting(false))

/** Where the user writes a task, with the pictures that go along. */
export const composer = {
  elements: [attachBar, form],
  focus: (): void => input.focus(),

  /** The text waits in the box unless it may be sent and nothing runs. */
  put(text: string, maySend: boolean): void {
    input.value = text
    if (maySend && !isRunning) submit()
    else input.focus()
  },

  attach(dataUrl: string, label: string | undefined): boolean {
    if (attachments.length >= MAX_IMAGES) {
      log.add('note', `Up to ${MAX_IMAGES} screenshots can be attached to one message.`)
      return false
    }
    setAttachments([...attachments, { dataUrl, label: (label || 'Screenshot').slice(0, MAX_LABEL) }])
    return true
  },

  onSend(listener: () => void): void {
    onSend = listener
  },

  isEmpty: (): boolean => input.value === '',

  canRetry: (): boolean => lastRequest !== undefined,

  retry(): void {
    if (isRunning || !lastRequest) return
    log.add('user', lastRequest.text)
    ipc.send('agent:run', lastRequest)
  },

  /** Begins a new conversation, which the task of the old one may hold up for a moment. */
  reset(): void {
    ipc.send('agent:reset')
    isStopping = isRunning
  },

  setRunning(running: boolean): void {
    isRunning = running
    if (!running) {
      isStopping = false
      if (isWaiting) submit()
      isWaiting = false
    }
    drawButton()
  },
}
