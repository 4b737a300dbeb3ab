import type { ContextMenuFacts } from '../pages/events.ts'
import { type EditedWord, wordAt } from './editedWord.ts'
import { areKeysHeld } from './keyboardLoan.ts'
import { receive, send } from './line.ts'
import { focusedElement, isFrame, rememberFocus } from './place.ts'
import { isTextField, takesText } from './textField.ts'

const MEDIA: Record<string, ContextMenuFacts['mediaType']> = {
  img: 'image',
  image: 'image',
  video: 'video',
  audio: 'audio',
  canvas: 'canvas',
}

/** Besides the elements that a page defines, the only ones that can have a shadow root. */
const HOSTS = /-|^(?:article|aside|blockquote|body|div|footer|h[1-6]|header|main|nav|p|section|span)$/

type Link = HTMLAnchorElement | HTMLAreaElement | SVGAElement

const isLink = (target: EventTarget): target is Link =>
  target instanceof Element && target.matches(':any-link')

/** In a drawing the address stands as it was written, and not as a text. */
const addressOf = ({ href, baseURI }: Link | SVGImageElement): string =>
  typeof href === 'string' ? href : (URL.parse(href.baseVal, baseURI)?.href ?? '')

function selectedText(element: Element): string {
  // A password is nobody's text.
  if (element instanceof HTMLInputElement && element.type === 'password') return ''
  if (isTextField(element)) {
    const { selectionStart, selectionEnd, value } = element
    // Fields for numbers and mail addresses don't tell where their selection is.
    if (selectionStart !== null) return value.slice(selectionStart, selectionEnd ?? undefined)
  }
  return String(getSelection())
}

function controlType(element: Element): string {
  if (element instanceof HTMLInputElement) return `input-${element.type}`
  if (element instanceof HTMLTextAreaElement) return 'text-area'
  if (element instanceof HTMLSelectElement) return element.multiple ? 'select-multiple' : 'select-one'
  return 'none'
}

function mediaFacts(element: Element): Pick<ContextMenuFacts, 'mediaType' | 'srcURL' | 'altText'> {
  const mediaType = MEDIA[element.localName] ?? 'none'
  if (mediaType === 'none') return { mediaType, srcURL: '', altText: '' }
  if (element instanceof SVGImageElement) return { mediaType, srcURL: addressOf(element), altText: '' }
  const { currentSrc, src, alt } = element as HTMLImageElement
  return { mediaType, srcURL: String(currentSrc || src || ''), altText: String(alt ?? '') }
}

/** An element and all that hold it in its own tree, from the inside out. */
function holdersIn(element: Element): Element[] {
  const holders = [element]
  for (let each = element.parentElement; each; each = each.parentElement) holders.push(each)
  return holders
}

/** Describes what lies under a right-click that the page leaves to the browser. */
export function watchContextMenu(): void {
  let word: EditedWord | undefined
  let field: HTMLElement | undefined
  let goBack: (() => void) | undefined
  let host: Element | undefined
  let enterHost: ((root: ShadowRoot) => boolean) | undefined

  /** The event itself does not lead into closed shadow roots. */
  function enter(event: MouseEvent, element: Element, path: EventTarget[]): void {
    host = element
    enterHost = root => {
      const inner = root.elementFromPoint(event.clientX, event.clientY)
      if (!inner || inner.getRootNode() !== root) return false
      enter(event, inner, [...holdersIn(inner), ...path])
      return true
    }
    if (!element.shadowRoot || !enterHost(element.shadowRoot)) describe(event, element, path)
  }

  function describe(event: MouseEvent, element: Element, path: EventTarget[]): void {
    const link = path.find(isLink)
    const canEdit = takesText(element)
    const selection = selectedText(element)
    const { clientX, clientY } = event
    field = element instanceof HTMLElement ? element : undefined
    goBack = rememberFocus()
    word = canEdit ? wordAt(element, clientX, clientY) : undefined
    send({
      type: 'menu',
      screenX: event.screenX,
      screenY: event.screenY,
      mayHide: !element.shadowRoot && HOSTS.test(element.localName),
      facts: {
        x: clientX,
        y: clientY,
        linkURL: link ? addressOf(link) : '',
        linkText: link?.textContent?.trim() ?? '',
        ...mediaFacts(element),
        selectionText: selection,
        editedWord: word?.text ?? '',
        editFlags: {
          canCut: canEdit && selection !== '',
          canCopy: selection !== '',
          canPaste: canEdit,
          canSelectAll: true,
        },
        formControlType: controlType(element),
      },
    })
  }

  addEventListener(
    'contextmenu',
    event => {
      if (!event.isTrusted) return
      // Unlike an element's parents it leads out of web components, and is gone once the event is over.
      const path = event.composedPath()
      const [target] = path
      const element = target instanceof Element ? target : (target as Node).parentElement
      if (!element) return
      // The page's own listeners come first: it may show a menu of its own.
      setTimeout(() => {
        if (!event.defaultPrevented) enter(event, element, path)
      })
    },
    true,
  )

  receive('menuHost', () => host)
  receive('menuRoot', ({ root }) => enterHost?.(root))

  const forget = () => {
    goBack = undefined
  }
  for (const type of ['pointerdown', 'keydown']) addEventListener(type, forget, true)
  receive('menuCloses', () => {
    const focused = focusedElement()
    if (!areKeysHeld() && (!focused || isFrame(focused))) goBack?.()
  })

  receive('replaceWord', ({ word: text }) => {
    field?.focus()
    word?.select()
    // An editor with a document of its own writes there itself.
    const dataTransfer = new DataTransfer()
    dataTransfer.setData('text/plain', text)
    const kind = { inputType: 'insertReplacementText', data: text, dataTransfer }
    const change = new InputEvent('beforeinput', { ...kind, bubbles: true, cancelable: true, composed: true })
    // The old way of editing is the only one that the page notices and the user can undo.
    if (field?.dispatchEvent(change)) document.execCommand('insertText', false, text)
  })
}
