import { baseOf } from '../../shared/wire.ts'
import { type Callback, call } from '../line.ts'

/**
 * The engine's own content scripts are free of the page's content security policy; a world of ours is not. These
 * changes, which only this world sees, let styles and markup through all the same.
 */

const ON_NODE = ['appendChild', 'insertBefore', 'replaceChild']
const ON_PARENT = [
  'append',
  'prepend',
  'replaceChildren',
  'before',
  'after',
  'replaceWith',
  'insertAdjacentElement',
]

const sheets = new WeakMap<Element, CSSStyleSheet>()

function standIn(element: Element, root: Document | ShadowRoot, css: string): void {
  const sheet = sheets.get(element) ?? new CSSStyleSheet()
  sheets.set(element, sheet)
  sheet.replaceSync(css)
  if (root.adoptedStyleSheets.includes(sheet)) return
  root.adoptedStyleSheets.push(sheet)
  if (!element.parentNode) return
  const observer = new MutationObserver(() => {
    if (element.getRootNode() === root) return
    observer.disconnect()
    root.adoptedStyleSheets = root.adoptedStyleSheets.filter(each => each !== sheet)
  })
  observer.observe(element.parentNode, { childList: true })
}

function restyle(node: unknown, base: string): void {
  if (!(node instanceof Element || node instanceof ShadowRoot)) return
  const root = node.getRootNode()
  if (!(root instanceof Document || root instanceof ShadowRoot)) return
  const selector = `style, [style], link[rel=stylesheet][href^="${base}"], iframe[src^="${base}"]`
  const own = node instanceof Element && node.matches(selector) ? [node] : []
  for (const element of [...own, ...node.querySelectorAll(selector)]) {
    if (element instanceof HTMLStyleElement) {
      if (element.isConnected && !element.sheet) standIn(element, root, element.textContent ?? '')
    } else if (element instanceof HTMLLinkElement) {
      const load = async () => standIn(element, root, String(await call('content.readStyle', element.href)))
      element.addEventListener('error', () => load().catch(reportError), { once: true })
    } else if (element instanceof HTMLIFrameElement) {
      // Markup names the page by its own address.
      element.src = element.getAttribute('src')!
    } else if (element instanceof HTMLElement && element.style.length === 0) {
      element.style.cssText = element.getAttribute('style') ?? ''
    }
  }
}

function wrapMethods(
  prototype: object,
  names: string[],
  after: (self: unknown, args: unknown[]) => void,
): void {
  const members = prototype as Record<string, Callback>
  for (const name of names.filter(each => Object.hasOwn(prototype, each))) {
    const original = members[name]!
    members[name] = function (this: unknown, ...args) {
      const result = original.apply(this, args)
      after(this, args)
      return result
    }
  }
}

function wrapSetter<Self>(
  prototype: Self,
  name: string,
  set: (self: Self, value: string, original: () => void) => void,
) {
  const descriptor = Object.getOwnPropertyDescriptor(prototype, name)!
  Object.defineProperty(prototype, name, {
    ...descriptor,
    set(value) {
      set(this, value, () => descriptor.set!.call(this, value))
    },
  })
}

export function liftPagePolicy(id: string): void {
  const base = baseOf(id)
  const afterInsertion = (parent: unknown, nodes: unknown[]) => {
    const isWhole = parent instanceof HTMLStyleElement || nodes.some(node => node instanceof DocumentFragment)
    for (const node of isWhole ? [parent] : nodes) restyle(node, base)
  }
  wrapMethods(Node.prototype, ON_NODE, afterInsertion)
  for (const { prototype } of [Element, Document, DocumentFragment]) {
    wrapMethods(prototype, ON_PARENT, afterInsertion)
  }
  wrapSetter(Node.prototype, 'textContent', (node, _text, original) => {
    original()
    if (node instanceof HTMLStyleElement) restyle(node, base)
  })
  for (const { prototype } of [Element, ShadowRoot]) {
    wrapSetter(prototype, 'innerHTML', (node, markup, original) => {
      try {
        original()
      } catch {
        // The page asks for trusted types.
        ;(node as unknown as { setHTML: Callback }).setHTML(markup, { sanitizer: {} })
      }
      restyle(node, base)
    })
  }
  const { setAttribute } = Element.prototype
  Element.prototype.setAttribute = function (name, value) {
    if (name === 'style' && this instanceof HTMLElement) this.style.cssText = value
    else setAttribute.call(this, name, value)
  }
}
