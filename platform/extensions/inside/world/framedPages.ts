import { fromFramedAddress, isFramedAddress, toFramedAddress } from '../../shared/framedPages.ts'

/** A script of an extension finds the pages that it puts into a site under their own addresses. */

const shown = new WeakMap<object, object>()

/** A window's own members, but for the two ways in which it is sent an address. */
const asExpected: ProxyHandler<Window> = {
  get(target, name) {
    if (name === 'postMessage') {
      return (message: unknown, to: string | WindowPostMessageOptions = '/', transfer?: Transferable[]) =>
        typeof to === 'string'
          ? target.postMessage(message, toFramedAddress(to), transfer)
          : target.postMessage(message, { ...to, targetOrigin: toFramedAddress(to.targetOrigin ?? '/') })
    }
    const value: unknown = Reflect.get(target, name)
    return typeof value === 'function' && !value.prototype ? value.bind(target) : value
  },
  set: (target, name, value) =>
    Reflect.set(target, name, name === 'location' ? toFramedAddress(String(value)) : value),
}

function windowFor(target: Window | null): unknown {
  if (!target) return target
  const known = shown.get(target) ?? new Proxy(target, asExpected)
  shown.set(target, known)
  return known
}

interface Translation {
  read(value: never, from: never): unknown
  write?(value: string): string
}

function translate(prototype: object, name: string, { read, write = String }: Translation): void {
  const { get, set, ...rest } = Object.getOwnPropertyDescriptor(prototype, name)!
  Object.defineProperty(prototype, name, {
    ...rest,
    get() {
      return read(get!.call(this) as never, this as never)
    },
    set:
      set &&
      function (this: unknown, value) {
        set.call(this, write(value))
      },
  })
}

export function showFramedPages(): void {
  const { get: originOf } = Object.getOwnPropertyDescriptor(MessageEvent.prototype, 'origin')!
  translate(MessageEvent.prototype, 'source', {
    read: (source: Window | null, event: MessageEvent) =>
      source && (shown.has(source) || isFramedAddress(originOf!.call(event))) ? windowFor(source) : source,
  })
  translate(MessageEvent.prototype, 'origin', { read: fromFramedAddress })
  const { prototype } = HTMLIFrameElement
  translate(prototype, 'contentWindow', { read: windowFor })
  translate(prototype, 'src', { read: fromFramedAddress, write: address => toFramedAddress(String(address)) })
  prototype.setAttribute = function (name, value) {
    Element.prototype.setAttribute.call(this, name, name === 'src' ? toFramedAddress(value) : value)
  }
}
