import { STYLES } from '../../ext/appearance/styles.ts'

/** Puts on the body the classes by which all style sheets know the appearance style. */
export function markStyle(id: string): void {
  const { classList } = document.body
  classList.toggle('corv-neon', id === 'neon')
  classList.toggle('corv-classic', id !== 'neon')
  classList.toggle('corv-styled', id !== 'neon' && id !== 'classic')
  for (const other of STYLES) classList.toggle(`corv-style-${other.id}`, other.id === id)
}
