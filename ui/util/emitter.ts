type Listener<Args extends unknown[]> = (...args: Args) => void

/** Events of one module for the others; `Events` gives the arguments of each. */
export interface Emitter<Events extends { [Name in keyof Events]: unknown[] }> {
  /** The result stops listening. */
  on<Name extends keyof Events>(name: Name, listener: Listener<Events[Name]>): () => void
  emit<Name extends keyof Events>(name: Name, ...args: Events[Name]): void
}

export function createEmitter<Events extends { [Name in keyof Events]: unknown[] }>(): Emitter<Events> {
  const listeners = new Map<keyof Events, Set<Listener<never>>>()
  return {
    on(name, listener) {
      const own = listeners.get(name) ?? new Set()
      listeners.set(name, own)
      own.add(listener as Listener<never>)
      return () => own.delete(listener as Listener<never>)
    },
    emit(name, ...args) {
      for (const listener of [...(listeners.get(name) ?? [])]) (listener as Listener<typeof args>)(...args)
    },
  }
}
