import type { Outcome } from '../../messages/define.ts'
import type { BotSetup } from '../../messages/pageBot.ts'
import type { PagebotPending, PagebotSummary } from '../../messages/sync.ts'
import { make } from '../elements/make.ts'
import { ipc, refusal } from '../util/ipc.ts'
import { plural } from '../util/plural.ts'
import { type Block, fact, makeBox, section } from './block.ts'
import { isBusy, overlay, sayInView, setDisabled, whileBusy } from './frame.ts'
import { action, actions, messageLine, remark } from './parts.ts'
import { ask, status } from './syncStatus.ts'
import { relativeTime } from './times.ts'

const MAX_LISTED = 50

function notesText({ notesIncluded, notesOmitted }: PagebotSummary): string {
  const omitted = notesOmitted > 0 ? `, ${notesOmitted} too large to sync (the notes on this PC stay)` : ''
  return `${notesIncluded} included${omitted}`
}

function drawGroup({ name, channels, websites, pageId }: PagebotSummary['groups'][number]): HTMLElement {
  const facts = [
    channels.length > 0 ? `On: ${channels.join(', ')}` : 'No channels on',
    ...(websites > 0 ? [plural(websites, 'website')] : []),
    ...(pageId ? ['Facebook Page set'] : []),
  ]
  return make('li', 'sync-lines', make('span', '', name || 'Group'), make('small', '', facts.join(' - ')))
}

function drawSummary({ m, summary }: PagebotPending): Node[] {
  const { engine, model, kbs, groups, tokensLost, botRunning } = summary
  const when = relativeTime(m)
  const facts = make(
    'dl',
    'sync-facts',
    ...fact('Engine', [engine, model].filter(Boolean).join(' - ') || 'Not set'),
    ...fact('Knowledge bases', String(kbs)),
    ...fact('Knowledge notes', notesText(summary)),
  )
  const content: Node[] = [
    make(
      'p',
      '',
      `Another PC changed the Page Reply Bot setup (${when}). Nothing changes here until you apply it.`,
    ),
    facts,
  ]
  if (groups.length > 0) {
    content.push(
      make('h4', '', 'Groups'),
      make('ul', 'sync-list', ...groups.slice(0, MAX_LISTED).map(drawGroup)),
    )
  }
  if (tokensLost.length > 0) {
    const lost = tokensLost.slice(0, MAX_LISTED).map(name => make('li', '', name))
    const warning = remark('Saved tokens for these will be deleted on this PC', 'carbon:warning-alt')
    content.push(warning, make('ul', 'sync-lost', ...lost))
  }
  if (botRunning) content.push(remark('The bot is running and will restart.', 'carbon:information'))
  return content
}

/** A bot setup from another computer, which changes nothing here before the user applies it. */
export function botSetup(): Block {
  let pending: PagebotPending | null = null
  /** The time of the setup that was asked for last. */
  let wanted: number | undefined
  const line = messageLine()
  const applyButton = action('sync-pagebot-apply', 'Apply', () => apply(), {
    icon: 'carbon:checkmark',
    kind: 'primary',
  })
  const dismissButton = action('sync-pagebot-dismiss', 'Dismiss', () => dismiss())
  const box = makeBox(() => (pending ? drawSummary(pending) : []))
  const element = section(
    'sync-sec-pagebot',
    'Page Reply Bot setup from another device',
    'carbon:chat-bot',
    box.element,
    line.element,
    actions(applyButton, dismissButton),
  )

  function show(setup: PagebotPending | null): void {
    if (setup?.m !== pending?.m) line.say('')
    pending = setup
    box.redraw()
    element.hidden = !pending || !status.pagebotAllowed
  }

  async function load(): Promise<void> {
    wanted = status.pagebotPending?.m
    const answer = await ask('sync:getPagebotPending')
    if (!isBusy('pagebot')) show('pending' in answer ? answer.pending : null)
  }

  /** Does with the setup what the pressed button says; the other one waits. */
  async function settle(
    [pressed, other]: HTMLButtonElement[],
    label: string,
    work: (setup: PagebotPending) => Promise<Outcome>,
    done: string,
  ): Promise<void> {
    if (!pending || !pressed || !other) return
    const setup = pending
    setDisabled(other, true)
    const answer = await whileBusy('pagebot', pressed, label, () => work(setup))
    setDisabled(other, false)
    if (answer?.ok) {
      show(null)
      // The pressed button is gone.
      overlay.focusFirst()
      sayInView(done)
    } else if (answer) {
      // A newer setup may have taken its place.
      await load()
      line.say(answer.error, true)
    }
  }

  const resolve = (choice: 'applied' | 'dismissed', m: number) =>
    ask('sync:resolvePagebot', { action: choice, m })

  const apply = () =>
    settle(
      [applyButton, dismissButton],
      'Applying...',
      async ({ m, payload: { config, kbNotes } }) => {
        // Where the setup says nothing, or nothing that the save knows, the stored value stays.
        const payload = { config: config as Partial<BotSetup>, kbNotes }
        const saved = await ipc.invoke('pageBot:save', payload).catch(refusal)
        return saved.ok ? resolve('applied', m) : saved
      },
      'Page Reply Bot setup applied.',
    )

  const dismiss = () =>
    settle(
      [dismissButton, applyButton],
      'Dismissing...',
      ({ m }) => resolve('dismissed', m),
      'Kept the Page Reply Bot setup on this PC. Your other PCs get this one.',
    )

  return {
    element,
    update() {
      if (isBusy('pagebot')) return
      if (status.pagebotPending && status.pagebotPending.m !== wanted) load()
      else if (!status.pagebotPending && pending) show(null)
      element.hidden = !pending || !status.pagebotAllowed
    },
    load,
  }
}
