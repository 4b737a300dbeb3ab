import { runProfile } from '../../main/util/program.ts'
import { type SessionWindow, session } from '../../main/windows/session.ts'
import type { SavedTab } from '../../messages/tabState.ts'

/** Saves one session after the other in the folder that it is given, until it is killed. */

const [dir = ''] = process.argv.slice(2)
runProfile({ id: 'default', base: dir, isGuest: false, isDefault: true, dir })

let count = 0
const window: SessionWindow = {
  isLoaded: true,
  send() {},
  async ask() {
    count++
    const tabs = Array.from({ length: 2000 }, (_, index) => ({
      id: String(index),
      url: `https://${count}.test`,
    }))
    const tabHistory = { depth: 10, stack: [] }
    return { tasks: [{ id: 'task', name: null, tabs: tabs as SavedTab[], tabHistory }], forgottenTasks: [] }
  },
}

async function saveForever(): Promise<never> {
  for (;;) {
    await session.saveFrom(window)
    if (count === 1) process.send?.('saved')
  }
}

saveForever()
