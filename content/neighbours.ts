/**
 * What features offer to those that can't import them, as they need each other. Each sets its own entry as it starts;
 * everybody else calls it with `?.`.
 */
interface Neighbours {
  /** To be called before the browser writes what the user has chosen into a field: a recording takes it for typed. */
  noteChoice(field: HTMLElement): void
}

export const neighbours: Partial<Neighbours> = {}
