import { describePermissions } from '../../../ext/extensions/permissionWords.ts'
import { textsOf } from '../../../platform/extensions/manifest.ts'
import { matches } from '../../../platform/extensions/shared/matchPatterns.ts'
import { asRecord } from '../../util/json.ts'
import { showMessageBox } from '../../windows/dialogs.ts'
import { type Extension, isOrigin } from '../extension.ts'
import { textOr } from '../manifest.ts'
import { type Caller, inNamespace } from './caller.ts'
import { deliver } from './events.ts'
import { applyContentScripts } from './scripting.ts'

const asking = new WeakSet<Extension>()

type Lists = { permissions: string[]; origins: string[] }

function listsOf(given: unknown): Lists {
  const { permissions, origins } = asRecord(given)
  return { permissions: textsOf(permissions), origins: textsOf(origins) }
}

function isCovered(origin: string, patterns: string[]): boolean {
  const address = origin.replace(/\*$/, '')
  const all = address.startsWith('*:')
    ? ['http', 'https'].map(scheme => scheme + address.slice(1))
    : [address]
  return patterns.includes(origin) || all.every(each => matches(patterns, each))
}

const lacking = (ext: Extension, { permissions, origins }: Lists): Lists => ({
  permissions: permissions.filter(name => !ext.perms.includes(name)),
  origins: origins.filter(origin => !isCovered(origin, ext.origins)),
})

const isEmpty = ({ permissions, origins }: Lists) => permissions.length + origins.length === 0

async function askUser({ ext, win }: Caller, { permissions, origins }: Lists): Promise<boolean> {
  const { warnings, others } = describePermissions(permissions, origins)
  const choice = await showMessageBox({
    parent: win,
    type: 'question',
    message: `"${ext.name}" asks for more permissions.`,
    detail: [...warnings, ...others].join('\n'),
    buttons: ['Allow', 'Deny'],
    defaultId: 1,
    isUnexpected: true,
  })
  return choice === 0
}

function change(ext: Extension, { permissions, origins }: Lists, how: 'add' | 'delete'): void {
  for (const name of permissions) ext.granted.permissions[how](name)
  for (const origin of origins) ext.granted.origins[how](origin)
  if (origins.length > 0) applyContentScripts(ext)
}

export const permissionMethods = inNamespace('permissions', {
  getAll: ({ ext }) => ({ permissions: ext.perms.filter(name => !isOrigin(name)), origins: ext.origins }),
  contains: ({ ext }, wanted) => isEmpty(lacking(ext, listsOf(wanted))),
  async request(caller, given, isByUser) {
    const { ext } = caller
    const wanted = listsOf(given)
    const missing = lacking(ext, wanted)
    const optional = [
      ...textsOf(ext.manifest.optional_permissions),
      ...textsOf(ext.manifest.optional_host_permissions),
    ]
    const isOptional =
      missing.permissions.every(name => optional.includes(name)) &&
      missing.origins.every(each => isCovered(each, optional))
    if (!isOptional) return false
    if (!isEmpty(missing)) {
      // An extension that asked again and again would bury the window under its questions.
      if (asking.has(ext) || (!ext.mayAskUser && isByUser !== true)) return false
      asking.add(ext)
      ext.mayAskUser = await askUser(caller, missing).finally(() => asking.delete(ext))
      if (!ext.mayAskUser) return false
    }
    change(ext, missing, 'add')
    deliver(ext, 'permissions.onAdded', wanted)
    return true
  },
  remove({ ext }, given) {
    change(ext, listsOf(given), 'delete')
    deliver(ext, 'permissions.onRemoved', listsOf(given))
    return true
  },
})

export const commandMethods = inNamespace('commands', {
  getAll: ({ ext }) =>
    Object.entries(asRecord(ext.manifest.commands)).map(([name, command]) => {
      const { description, suggested_key } = asRecord(command)
      const keys = asRecord(suggested_key)
      const isButton = name === '_execute_action' || name === '_execute_browser_action'
      return {
        name,
        description: textOr(description, isButton ? 'Activate the extension' : ''),
        shortcut: textOr(keys.windows ?? keys.default, ''),
      }
    }),
})
