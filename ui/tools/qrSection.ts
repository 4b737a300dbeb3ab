import { clamp } from '../../ext/clamp.ts'
import { documentOfViewer } from '../../ext/viewers/addresses.ts'
import { make } from '../elements/make.ts'
import { smallButton } from '../elements/smallButton.ts'
import { tabs } from '../tabState/tabState.ts'
import { swallow } from '../util/debug.ts'
import { ipc, refusal } from '../util/ipc.ts'
import { corvTools } from './consoleHandle.ts'
import { hostOrPage, row, saySaved, statusLine } from './parts.ts'
import * as qrcode from './qrcode/qrcode.ts'

const QUIET_ZONE = 4
const NO_NETWORK = 'No network connection found, so a phone cannot reach this computer.'

const lookOf = ({ size }: qrcode.QrSymbol): qrcode.Look => ({
  border: QUIET_ZONE,
  scale: clamp(Math.floor(220 / (size + 2 * QUIET_ZONE)), 2, 6),
})

function tryToEncode(url: string): qrcode.QrSymbol | undefined {
  try {
    return qrcode.encode(url)
  } catch (error) {
    return swallow(error)
  }
}

export function qrSection() {
  let pageUrl = ''
  let qrUrl = ''
  let symbol: qrcode.QrSymbol | undefined

  const status = statusLine()
  const canvas = make('canvas', 'tools-qr')
  canvas.role = 'img'
  const qrText = make('p', 'tools-address')
  /** Stays as the user has left it, also over pages for which it is not offered. */
  const lanBox = Object.assign(make('input'), { type: 'checkbox' })
  const lanRow = make('label', 'check', lanBox, "Use this PC's network address (for your phone)")
  const lanSelect = make('select', 'field')
  lanSelect.ariaLabel = 'Network address'
  const lanHint = make('p', 'corv-sd-muted')
  const copy = smallButton('Copy URL', copyUrl, { icon: 'carbon:copy-link' })
  const save = smallButton('Save QR as PNG', saveCode, { icon: 'carbon:download' })

  function copyUrl(): void {
    navigator.clipboard.writeText(qrUrl).then(
      () => status.say('URL copied.'),
      (error: Error) => status.say(error.message, true),
    )
  }

  async function saveCode(): Promise<void> {
    if (!symbol) return
    const suggestedName = `corvella-qr-${hostOrPage(qrUrl)}.png`
    const dataUrl = qrcode.toDataURL(symbol, lookOf(symbol))
    saySaved(status, await ipc.invoke('tools:save-image', { dataUrl, suggestedName }).catch(refusal))
  }

  function renderQr(): void {
    const usesLan = lanBox.checked && lanSelect.length > 0
    lanSelect.hidden = !usesLan || lanSelect.length === 1
    qrUrl = usesLan ? lanSelect.value : pageUrl
    const isShared = qrUrl !== '' && !qrUrl.startsWith('zuli:')
    symbol = isShared ? tryToEncode(qrUrl) : undefined
    canvas.hidden = !symbol
    save.disabled = !symbol
    copy.disabled = !isShared
    qrText.classList.toggle('is-sentence', !symbol)
    if (!symbol) {
      qrText.textContent = isShared
        ? 'This address is too long for a QR code.'
        : 'Open a web page to share it by QR code.'
      return
    }
    qrcode.toCanvas(symbol, canvas, lookOf(symbol))
    canvas.ariaLabel = `QR code for ${qrUrl}`
    qrText.textContent = qrUrl
  }

  async function prepareQr(): Promise<void> {
    const address = tabs.get(tabs.getSelected() ?? '')?.url ?? ''
    const shown = documentOfViewer(address)
    const url = shown && shown.protocol !== 'file:' ? shown.href : address
    pageUrl = url
    lanRow.hidden = true
    lanHint.hidden = true
    lanSelect.replaceChildren()
    renderQr()
    const answer = await ipc.invoke('tools:lan-urls', { url }).catch(swallow)
    if (!answer?.local || pageUrl !== url) return
    const { urls, names = [], hint } = answer
    lanHint.textContent = urls.length > 0 ? hint : NO_NETWORK
    lanHint.hidden = false
    lanRow.hidden = urls.length === 0
    lanSelect.replaceChildren(
      ...urls.map((each, at) => new Option(names[at] ? `${each}  (${names[at]})` : each, each)),
    )
    renderQr()
  }

  lanBox.addEventListener('change', renderQr)
  lanSelect.addEventListener('change', renderQr)

  const side = make('div', 'tools-qr-side', qrText, lanRow, lanSelect, lanHint, row(copy, save))
  const promise = make('p', 'corv-sd-muted', 'Made on this computer. Nothing is sent anywhere.')
  return { content: [make('div', 'tools-qr-box', canvas, side), promise, status.element], prepareQr }
}

corvTools.qrcode = qrcode
