const { apply } = Reflect

type Replacement<Self, Result> = (original: () => Result, self: Self, args: unknown[]) => Result

/**
 * A proxy keeps the function's name and length, and reads as native code. Its traps inherit nothing: a `get` that a
 * page puts on `Object.prototype` would be one, and be handed the engine's own function.
 */
export const standIn = <Native extends object>(native: Native, traps: ProxyHandler<Native>): Native =>
  new Proxy(native, Object.setPrototypeOf(traps, null))

const disguise = <Self, Result>(native: () => Result, replacement: Replacement<Self, Result>) =>
  standIn(native, {
    apply: (_native, self, args) => replacement(() => apply(native, self, args), self, args),
  })

/** Puts a function in place of one of the engine's. Nothing happens where that is absent, as on insecure pages. */
export function wrapMethod<Self, Result>(
  owner: object | undefined,
  name: string,
  replacement: Replacement<Self, Result>,
): void {
  const value = owner && Object.getOwnPropertyDescriptor(owner, name)?.value
  if (value) Object.defineProperty(owner, name, { value: disguise(value, replacement) })
}

export function wrapGetter<Self, Result>(
  owner: object | undefined,
  name: string,
  replacement: Replacement<Self, Result>,
): void {
  const get = owner && Object.getOwnPropertyDescriptor(owner, name)?.get
  if (get) Object.defineProperty(owner, name, { get: disguise(get, replacement) })
}
