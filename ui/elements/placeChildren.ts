/** Gives a list these children and moves no more than it must: one that is moved loses a click that has begun. */
export function placeChildren(list: Element, children: readonly Element[]): void {
  const wanted = new Set(children)
  for (const child of [...list.children]) if (!wanted.has(child)) child.remove()
  let next = list.firstElementChild
  for (const child of children) {
    if (child === next) next = child.nextElementSibling
    else list.insertBefore(child, next)
  }
}
