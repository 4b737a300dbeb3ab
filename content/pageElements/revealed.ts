/** A "show password" button makes a text field of one. */
const oncePassword = new WeakSet<Node>()

export const noteAsPassword = (field: Node): unknown => oncePassword.add(field)
export const wasPassword = (field: Node): boolean => oncePassword.has(field)

/** Such a button may be pressed at any time. The user reaches it by the pointer or by the focus. */
export function rememberPasswordFields(): void {
  const note = () => {
    for (const field of document.getElementsByTagName('input'))
      if (field.type === 'password') oncePassword.add(field)
  }
  for (const type of ['pointerdown', 'focusin'])
    addEventListener(type, note, { capture: true, passive: true })
}
