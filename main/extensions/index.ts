import type { ExtensionList } from '../../messages/extensions.ts'
import { handle } from '../../platform/router.ts'
import { neighbours } from '../neighbours.ts'
import { changed, modes, readState, saveState, state } from './records.ts'

type Host = typeof import('./host.ts')

let starting: Promise<Host> | undefined

/** Nothing of the host is loaded until the profile has an extension, or somebody is about to give it one. */
function extensionHost(): Promise<Host> {
  starting ??= import('./host.ts').then(host => {
    host.start()
    return host
  })
  return starting
}

async function list(): Promise<ExtensionList> {
  const withoutAny = (runtimeError: string | null): ExtensionList => ({
    ...modes(),
    runtime: runtimeError === null ? 'full' : 'basic',
    runtimeError,
    extensions: [],
  })
  return (
    starting?.then(
      host => host.listAll(),
      error => withoutAny(error.message),
    ) ?? withoutAny(null)
  )
}

/** A failure becomes the answer. */
async function ask<Result>(
  what: string,
  request: (host: Host) => Result | Promise<Result>,
): Promise<Result | { ok: false; error: string }> {
  try {
    return await request(await extensionHost())
  } catch (error) {
    const { message } = error as Error
    console.warn(`extensions: ${what} failed: ${message}`)
    return { ok: false, error: message }
  }
}

function setMode(mode: 'developerMode' | 'extensionNetworking', on: boolean) {
  state[mode] = on === true
  saveState()
  changed()
  return { ok: true, restartRequired: modes().restartRequired } as const
}

const installs = () => import('./install/installFromStore.ts')
const unpacked = () => import('./install/unpacked.ts')
const storePages = () => import('./install/storePages.ts')

const reload = (id: string) => ask('reload', host => host.reloadById(String(id)))

/** Runs the profile's Chrome extensions in its normal tabs. */
export async function initialize(): Promise<void> {
  readState()
  handle('extensions:list', list)
  handle('extensions:actions', async (_, win) => (await starting)?.actionsFor(win) ?? [])
  handle(
    'extensions:menuItems',
    async ({ tabId, facts }) => (await starting)?.menuItemsFor(tabId, facts) ?? [],
  )
  handle('extensions:menuClicked', async key => (await starting)?.chooseMenuItem(key))
  handle('extensions:popupClosed', async name => (await starting)?.popupClosed(name))
  handle('extensions:popupLeft', async (_, win) => (await starting)?.popupLeft(win))
  handle('extensions:refuseQuestions', async (_, win) => (await starting)?.refuseQuestions(win))
  handle('extensions:setDeveloperMode', on => setMode('developerMode', on))
  handle('extensions:setNetworking', on => setMode('extensionNetworking', on))
  handle('extensions:reload', reload)
  handle('extensions:clickAction', ({ id, anchor }, win) =>
    ask('click', host => host.clickAction(id, anchor, win)),
  )
  handle('extensions:setEnabled', ({ id, on }) => ask('setEnabled', host => host.setEnabled(id, on)))
  handle('extensions:remove', id => ask('remove', host => host.removeExtension(id)))
  handle('extensions:setAutoReload', ({ id, on }) => ask('setAutoReload', host => host.setAutoReload(id, on)))
  handle('extensions:openOptions', id => ask('openOptions', host => host.openOptions(id)))
  handle('extensions:install', (input, win) =>
    ask('install', async () => (await installs()).installFromStore(input, win)),
  )
  handle('extensions:loadUnpacked', (_, win) =>
    ask('loadUnpacked', async () => (await unpacked()).loadUnpacked(win)),
  )
  handle('extensions:create', ({ name }, win) =>
    ask('create', async () => (await unpacked()).createExtension(win, name)),
  )
  handle('extensions:inspect', ({ id, target }) =>
    ask('inspect', async () => (await import('./inspect.ts')).inspect(id, target)),
  )
  handle('extensions:storePageShown', async (_, { page }) => (await storePages()).refreshStoreButton(page))
  handle('extensions:storeButtonClicked', async (id, sender) => {
    await extensionHost()
    return (await storePages()).installFromPage(sender, id)
  })
  handle('extensions:openGuide', () => ask('openGuide', host => host.openGuide()))
  handle('extensions:clearErrors', id => ask('clearErrors', host => host.clearErrors(id)))
  neighbours.extensionHost = { list, reload, errors: async id => (await starting)?.errorsOf(id) ?? null }
  if (process.env.CORVELLA_TEST_SERVICES) await import('./install/testStore.ts')
  if (state.extensions.length + state.pendingDeletes.length > 0 || state.extensionNetworking)
    await extensionHost()
}
