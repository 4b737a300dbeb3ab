import { oneAtATime } from '../util/overlap.ts'
import { damagedCopies, onDamage } from '../util/store.ts'
import { firstWindow } from '../windows/createWindow.ts'
import { warn } from '../windows/dialogs.ts'

async function tell(): Promise<void> {
  await firstWindow
  const copies = damagedCopies.splice(0)
  if (copies.length === 0) return
  await warn({
    message: 'Some of your data was damaged',
    detail:
      'Corvella goes on without it, and settings that were lost have their first values again. ' +
      `What could not be read was kept:\n\n${copies.join('\n')}`,
  })
}

const inTurn = oneAtATime()
/** What is found while a warning is open comes together in the next. */
const tellInTurn = () => inTurn(tell)

/** A lost setting can be one that somebody relies on, such as a proxy. */
export function initialize(): void {
  tellInTurn()
  // Some files are read only once they are needed.
  onDamage(tellInTurn)
}
