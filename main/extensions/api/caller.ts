import type { Line } from '../../../platform/extensions/line.ts'
import type { NativeWindow } from '../../../platform/windows/nativeWindow.ts'
import type { Extension } from '../extension.ts'
import { require_ } from './access.ts'
import type { Tab } from './tabList.ts'

/** Who calls. It is made from the line that a call came on, and never from the call. */
export interface Caller {
  ext: Extension
  line: Line
  /** The tab that shows the calling page or content script. */
  tab: Tab | undefined
  win: NativeWindow | undefined
}

/** Methods by their names. The arguments are the extension's: they may be anything. */
export type Methods = Record<string, (caller: Caller, ...args: unknown[]) => unknown>

export const inNamespace = (namespace: string, methods: Methods): Methods =>
  Object.fromEntries(Object.entries(methods).map(([name, method]) => [`${namespace}.${name}`, method]))

/** Those of an object's members that are given. */
export const pick = (object: Record<string, unknown>, names: readonly string[]): Record<string, unknown> =>
  Object.fromEntries(names.filter(name => object[name] !== undefined).map(name => [name, object[name]]))

/** The same methods, each refused without a permission. */
export function needing(permission: string, methods: Methods): Methods {
  const gated = Object.entries(methods).map(([name, method]) => [
    name,
    (caller: Caller, ...args: unknown[]) => {
      require_(caller.ext, permission)
      return method(caller, ...args)
    },
  ])
  return Object.fromEntries(gated)
}
