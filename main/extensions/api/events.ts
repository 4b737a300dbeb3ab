import { type Extension, extensions } from '../extension.ts'

/** To every page of the extension that listens, and to its worker, which is started for it if need be. */
export function deliver(ext: Extension, name: string, ...args: unknown[]): void {
  if (!ext.listening.has(name)) return
  const mustWake = ext.hasWorker && (ext.isWaking || !ext.background)
  for (const line of ext.lines) {
    if (line.listening.has(name) && !(mustWake && line.kind === 'worker')) line.tell(name, ...args)
  }
  if (mustWake) ext.wake().then(worker => worker?.tell(name, ...args))
}

/** Each listening extension gets the arguments that are made for it, or nothing when there are none. */
export function emitEach(name: string, argsFor: (ext: Extension) => unknown[] | false): void {
  for (const ext of extensions.values()) {
    const args = ext.listening.has(name) && argsFor(ext)
    if (args) deliver(ext, name, ...args)
  }
}

export const emitAll = (name: string, ...args: unknown[]): void => emitEach(name, () => args)

export const isHeard = (name: string): boolean =>
  [...extensions.values()].some(ext => ext.listening.has(name))
