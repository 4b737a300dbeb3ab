import { isForOtherProgram } from '../addresses.ts'
import { fromFramedAddress } from '../extensions/shared/framedPages.ts'
import { fromEngineAddress, isInternalAddress, namesReservedHost } from '../internalPages.ts'
import type { GuestQuestion } from '../inWindow/guestWire.ts'
import { isLocalAddress } from '../localFiles.ts'
import type { PageContext } from './context.ts'
import type { Dialogs } from './dialogs.ts'
import type { FrameDocument } from './frames.ts'
import { callWindow } from './guest.ts'
import type { LivePage } from './livePage.ts'
import { adoptWindow } from './newWindows.ts'
import type { PageView } from './pageView.ts'
import type { DialogAnswer, NewWindowRequest, PageDialog } from './questions.ts'
import type { OpenedTarget } from './targets.ts'

type Asked<Kind extends GuestQuestion['kind']> = Extract<GuestQuestion, { kind: Kind }>

const DISPOSITIONS: Record<string, NewWindowRequest['disposition']> = {
  new_background_tab: 'background-tab',
  new_window: 'new-window',
}

/** A new window gets only where its opener could go by itself. Which of the page's frames opens it is not told. */
function mayOpen(url: string, documents: FrameDocument[]): boolean {
  if (isInternalAddress(url) || /^zuli:/i.test(url))
    return documents.length > 0 && documents.every(each => each.isInternal)
  // Also for a document that a local page has made.
  if (isLocalAddress(url.replace(/^blob:/, '')))
    return documents.length > 0 && documents.every(each => each.url.startsWith('file:'))
  return !namesReservedHost(url) && (url === '' || /^(https?|about|blob):/i.test(url))
}

/** Brings a question of the guest's element to the program and the answer back. */
export async function answerElement(
  context: PageContext,
  page: PageView,
  live: LivePage,
  dialogs: Dialogs,
  id: number,
  question: Asked<'dialog' | 'newWindow'>,
): Promise<void> {
  const { questions } = context
  const { window } = live.guest
  switch (question.kind) {
    case 'dialog': {
      const answer = dialogs.isOver ? undefined : await askDialog(question)
      if (dialogs.isOrphaned) break
      await callWindow(window, 'answerDialog', id, answer?.isAccepted ?? false, answer?.text)
      break
    }
    case 'newWindow': {
      // Taken at once: only their order tells which window of the engine belongs to which question.
      const target = context.targets.takeOpenedBy(live.guest.targetId)
      if (await askNewWindow(question, target)) break
      if (target) context.targets.settleOpened(target.targetId, false)
      await callWindow(window, 'refuseWindow', id)
      break
    }
  }

  function askDialog({
    dialog,
    message,
    defaultText,
    url,
  }: Asked<'dialog'>): Promise<DialogAnswer | undefined> {
    const type = dialog as PageDialog['type']
    return questions.ask('dialog', undefined, page, {
      type,
      message,
      defaultText,
      url: fromFramedAddress(url),
    })
  }

  async function askNewWindow(
    { url, disposition, width, height }: Asked<'newWindow'>,
    target: OpenedTarget | undefined,
  ): Promise<boolean> {
    if (isForOtherProgram(url)) questions.ask('otherApplication', undefined, page, url)
    if (!mayOpen(url, live.frames.all())) return false
    const hasFeatures = disposition === 'new_popup'
    let adopted: PageView | undefined
    await questions.ask('newWindow', undefined, page, {
      url: fromEngineAddress(url),
      disposition: DISPOSITIONS[disposition] ?? 'foreground-tab',
      hasFeatures,
      hasOpener: target?.canAccessOpener ?? false,
      size: hasFeatures && width && height ? { width, height } : undefined,
      adopt() {
        adopted ??= adoptWindow(context, page, live, { id, url, target })
        return adopted
      },
    })
    return adopted !== undefined
  }
}
