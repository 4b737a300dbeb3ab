import { clamp } from '../../../ext/clamp.ts'
import { PAGE_TEXT_LIMIT } from '../../../messages/agent.ts'
import { canStepBack, stepBack } from '../../tabs/historySteps.ts'
import { imageBlock } from '../../util/pictures.ts'
import { askPDFViewer } from '../../viewers/pdfViewer.ts'
import { wrapUntrusted } from '../untrusted.ts'
import type { ToolOutput } from './catalogue.ts'
import type { PageCall } from './pageCall.ts'
import { passwordRefusal } from './passwordTools.ts'
import { beforeLeaving } from './selectedTab.ts'

const PICTURE_WIDTH = 1280
const PICTURE_QUALITY = 70

const noElement = (id: number) => `No element with id ${id}. The page may have changed; call read_page again.`

const TYPING_FAULTS = {
  gone: noElement,
  'no-text': (id: number) => `Element ${id} takes no text. Nothing was typed.`,
  'no-focus': (id: number) =>
    `Element ${id} did not keep the focus. Nothing was typed; call read_page again.`,
  refused: (id: number) =>
    `Element ${id} did not accept that text. Write numbers as digits, dates as 2030-12-31 and times as 23:59.`,
}

const nowOn = ({ page }: PageCall) => `Now on: ${page.url}`

/** A web page can steer the model, and must not get at the settings that way. The error page has only "Try again". */
function refuseOwnPages({ page }: PageCall): void {
  if (page.url.startsWith('zuli://app/pages/') && !page.url.startsWith('zuli://app/pages/error/')) {
    throw new Error("The browser's own pages can be read, but only the user may change them.")
  }
}

async function locate(call: PageCall, id: number): Promise<{ x: number; y: number }> {
  const place = await call.ask('locate', call.reader, id)
  if (!place) throw new Error(noElement(id))
  return place
}

async function describePage(call: PageCall): Promise<string> {
  const { items, scrollInfo, ...shown } = await call.ask('snapshot', call.reader)
  // The viewer shows the text of the pages in sight alone.
  const { text, truncated } = (await askPDFViewer(call.page, 'readText', PAGE_TEXT_LIMIT)) ?? shown
  return [
    `URL: ${call.page.url}`,
    `Title: ${call.page.title}`,
    `Scroll: ${scrollInfo}`,
    '',
    'Interactive elements:',
    items.join('\n') || '(none found)',
    '',
    `Page text${truncated ? ' (truncated)' : ''}:`,
    wrapUntrusted(undefined, text),
  ].join('\n')
}

export async function readPage(call: PageCall): Promise<string> {
  await call.settle(5000)
  return call.step(() => call.page.remote.withoutPasswords(() => describePage(call)))
}

export async function screenshot(call: PageCall): Promise<ToolOutput> {
  await call.settle(5000)
  const refusal = await passwordRefusal(call, 'screenshot')
  if (refusal) return refusal
  const png = await call.step(() => call.page.remote.picture())
  if (!png)
    throw new Error('The page gives no picture now; its window may be minimised. Use read_page instead.')
  return [await imageBlock(png, { width: PICTURE_WIDTH, quality: PICTURE_QUALITY })]
}

export async function click(call: PageCall, { id }: { id: number }): Promise<string> {
  refuseOwnPages(call)
  await call.undivided(async () => {
    await locate(call, id)
    await call.sleep(150)
    // Scrolling there may have moved it, or made the page take it away.
    await call.click(() => locate(call, id))
  })
  await call.settle()
  return `Clicked element ${id}. ${nowOn(call)}`
}

export async function typeText(
  call: PageCall,
  { id, text, press_enter }: { id: number; text: string; press_enter?: boolean },
): Promise<string> {
  refuseOwnPages(call)
  await call.undivided(async () => {
    await call.click(() => locate(call, id))
    const fault = await call.lendFocus(() => call.ask('typeText', call.reader, id, text))
    if (fault) throw new Error(TYPING_FAULTS[fault](id))
    if (press_enter) {
      await call.sleep(100)
      await call.pressKey('Enter')
    }
  })
  await call.settle()
  return `Typed into element ${id}${press_enter ? ` and pressed Enter. ${nowOn(call)}` : ''}`
}

export async function selectOption(
  call: PageCall,
  { id, option }: { id: number; option: string },
): Promise<string> {
  refuseOwnPages(call)
  const answer = await call.ask('selectOption', call.reader, id, option)
  await call.settle()
  return answer
}

export async function pressKey(call: PageCall, { key }: { key: string }): Promise<string> {
  refuseOwnPages(call)
  await call.pressKey(key)
  await call.settle()
  return `Pressed ${key}. ${nowOn(call)}`
}

export async function scroll(call: PageCall, { direction }: { direction: 'up' | 'down' }): Promise<string> {
  await call.ask('scroll', direction)
  await call.sleep(400)
  return `Scrolled ${direction}. Call read_page to see what is visible now.`
}

export async function goBack(call: PageCall): Promise<string> {
  if (!(await call.step(() => canStepBack(call.page)))) return 'There is no previous page in this tab.'
  await beforeLeaving(call)
  await call.step(() => stepBack(call.page))
  await call.settle()
  return `Went back. ${nowOn(call)}`
}

export async function wait(call: PageCall, { seconds }: { seconds: number }): Promise<string> {
  await call.sleep(clamp(seconds, 0.5, 10) * 1000)
  await call.settle()
  return `Waited. ${nowOn(call)}`
}
