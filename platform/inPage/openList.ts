import { isUsersDoing } from './keyboardLoan.ts'
import { receive } from './line.ts'

/** A program's input would close the list, and the user's click on an entry would hit what lies below it. */
export function tellOfOpenList(isOwnOpen: () => boolean): void {
  let list: HTMLSelectElement | undefined
  const onPress = (event: Event) => {
    const [target] = event.composedPath()
    list = isUsersDoing(event) && target instanceof HTMLSelectElement ? target : undefined
  }
  for (const type of ['pointerdown', 'keydown']) addEventListener(type, onPress, true)
  receive('isChoosing', () => list?.matches(':open') || isOwnOpen())
}
