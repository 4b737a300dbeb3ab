export { debounce, throttle } from '../../ext/timing.ts'

export function empty(node: Element): void {
  for (const child of [...node.children]) child.remove()
}
