/** A key that the user pressed while a page had borrowed the keyboard. */
export interface HeldKey {
  /** A character, or a name such as "Backspace". */
  key: string
  /** In ms since 1970: keys are held in two processes, and only this puts them back in order. */
  time: number
}

/** Keeps a key event from everybody else. Gives the key if it is one to hand on. */
export function holdKey(event: KeyboardEvent): HeldKey | undefined {
  event.preventDefault()
  event.stopImmediatePropagation()
  const isCommand = event.ctrlKey || event.metaKey
  if (event.type !== 'keydown' || isCommand) return undefined
  return { key: event.key, time: performance.timeOrigin + event.timeStamp }
}

export const isCharacter = (key: string): boolean => [...key].length === 1
