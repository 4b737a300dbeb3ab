import { errorLine, textButton } from '../elements/dialogParts.ts'
import { type IconName, icon } from '../elements/icon.ts'
import { make } from '../elements/make.ts'
import { ipc, refusal } from '../util/ipc.ts'
import { type Block, makeBox, section } from './block.ts'
import { isBusy, once, overlay, setDisabled } from './frame.ts'
import { hint, messageLine } from './parts.ts'
import { ask, status } from './syncStatus.ts'

interface Offer {
  id: string
  name: string
}

const NONE = 'Nothing to add. Extensions you install on your other PCs show up here.'
const ABOUT = 'Installed on your other PCs, not here. Installing asks you to confirm first.'

/** The result of an install, to be told when the panel is open again. */
let outcome: { text: string; isError: boolean } | undefined

/** The question of the install is a dialog of its own: the panel makes room for it and comes back. */
async function install({ id, name }: Offer, reopen: () => void): Promise<void> {
  const answer = await once(`offer:${id}`, () => {
    overlay.close()
    return ipc.invoke('extensions:install', id).catch(refusal)
  })
  if (!answer) return
  if (answer.ok)
    outcome = { text: `Added ${answer.extension.name || name || 'the extension'}.`, isError: false }
  else if (!('canceled' in answer)) outcome = { text: answer.error, isError: true }
  reopen()
}

/** Extensions that the user has on another computer. None is installed without them. */
export function offers(reopen: () => void): Block {
  let offered: Offer[] = []
  let error = ''
  const line = messageLine()

  async function dismiss({ id, name }: Offer): Promise<void> {
    const request = once(`offer:${id}`, () => ask('sync:dismissOffer', { id }))
    box.redraw()
    const answer = await request
    if (!answer) return
    if (answer.ok) line.say(`Dismissed ${name || 'the extension'}.`)
    else line.say(answer.error, true)
    load()
  }

  function drawOffer(offer: Offer): HTMLElement {
    const { id, name } = offer
    const button = (verb: string, onClick: () => void, picture?: IconName) => {
      const element = textButton(`${verb}:${id}`, verb, onClick, { className: 'button small', icon: picture })
      element.ariaLabel = `${verb} ${name || id}`
      setDisabled(element, isBusy(`offer:${id}`))
      return element
    }
    const installButton = button('Install', () => install(offer, reopen), 'carbon:download')
    const lines = make('span', 'sync-lines', make('span', '', name || 'Extension'), make('code', '', id))
    return make(
      'li',
      'sync-row',
      icon('carbon:plug'),
      lines,
      installButton,
      button('Dismiss', () => dismiss(offer)),
    )
  }

  const box = makeBox(() => {
    if (!status.types.extensions) return [hint('The extensions list is not synced.')]
    if (error) return [errorLine(error)]
    if (offered.length === 0) return [hint(NONE)]
    return [hint(ABOUT), make('ul', 'sync-list', ...offered.map(drawOffer))]
  })
  box.redraw()

  async function load(): Promise<void> {
    const answer = await ask('sync:getOffers')
    offered = 'offers' in answer ? answer.offers : []
    error = answer.error ?? ''
    box.redrawBetweenPresses()
    if (!outcome) return
    line.say(outcome.text, outcome.isError)
    outcome = undefined
  }

  return {
    element: section(
      'sync-sec-offers',
      'Extensions from other devices',
      'carbon:plug',
      box.element,
      line.element,
    ),
    load,
  }
}
