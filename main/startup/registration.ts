import { execFile } from 'node:child_process'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { promisify } from 'node:util'
import { appName, builtFile } from '../util/program.ts'

/** Values by name; the empty name is the key's own value. */
type Values = Record<string, string | number>

const SOFTWARE = 'HKEY_CURRENT_USER\\Software'
const CLASS = `${SOFTWARE}\\Classes\\${appName}`
const CLIENT = `${SOFTWARE}\\Clients\\StartMenuInternet\\${appName}`
const CAPABILITIES = `${CLIENT}\\Capabilities`
/** These belong to all browsers: only our value comes and goes. */
const SHARED = {
  applications: `${SOFTWARE}\\RegisteredApplications`,
  files: ['.htm', '.html'].map(ending => `${SOFTWARE}\\Classes\\${ending}\\OpenWithProgIds`),
}

const quoted = (text: string) => `"${text}"`

/** What makes Windows offer the browser for web pages. `program` is what starts it: an executable and its arguments. */
function entries(program: readonly string[]): Record<string, Values> {
  const command = program.map(quoted).join(' ')
  // The executable is Node's, and so is the icon in it.
  const icon = `${fileURLToPath(builtFile('app/icons/corvella.ico'))},0`
  return {
    [SHARED.applications]: { [appName]: CAPABILITIES.replace('HKEY_CURRENT_USER\\', '') },
    [CLASS]: { '': `${appName} Browser Document` },
    [`${CLASS}\\Application`]: { ApplicationIcon: icon, ApplicationName: appName, AppUserModelId: appName },
    [`${CLASS}\\DefaultIcon`]: { '': icon },
    [`${CLASS}\\shell\\open\\command`]: { '': `${command} "%1"` },
    ...Object.fromEntries(SHARED.files.map(key => [key, { [appName]: 'Empty' }])),
    [CAPABILITIES]: {
      ApplicationName: appName,
      ApplicationDescription: 'A web browser for developers',
      ApplicationIcon: icon,
    },
    [`${CAPABILITIES}\\FileAssociations`]: { '.htm': appName, '.html': appName },
    [`${CAPABILITIES}\\StartMenu`]: { StartMenuInternet: appName },
    [`${CAPABILITIES}\\URLAssociations`]: { http: appName, https: appName },
    [`${CLIENT}\\DefaultIcon`]: { '': icon },
    [`${CLIENT}\\InstallInfo`]: { IconsVisible: 1 },
    [`${CLIENT}\\shell\\open\\command`]: { '': command },
  }
}

const escaped = (text: string) => quoted(text.replace(/[\\"]/g, '\\$&'))

function line([name, value]: [string, string | number]): string {
  const data = typeof value === 'string' ? escaped(value) : `dword:${value.toString(16).padStart(8, '0')}`
  return `${name === '' ? '@' : escaped(name)}=${data}`
}

const file = (sections: string[][]) =>
  ['Windows Registry Editor Version 5.00', ...sections.map(lines => lines.join('\r\n'))].join('\r\n\r\n') +
  '\r\n'

/** The registration as a file that Windows reads into its registry. */
export const registrationFile = (program: readonly string[]): string =>
  file(
    Object.entries(entries(program)).map(([key, values]) => [
      `[${key}]`,
      ...Object.entries(values).map(line),
    ]),
  )

/** Takes away all of it. */
export const removalFile = (): string =>
  file([
    ...[CLASS, CLIENT].map(key => [`[-${key}]`]),
    ...[SHARED.applications, ...SHARED.files].map(key => [`[${key}]`, `${quoted(appName)}=-`]),
  ])

async function importFile(text: string): Promise<void> {
  const folder = await mkdtemp(join(tmpdir(), 'corvella-registration-'))
  try {
    const path = join(folder, 'registration.reg')
    await writeFile(path, `\uFEFF${text}`, 'utf16le')
    await promisify(execFile)('reg.exe', ['import', path])
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}

const INSTALLER_LAUNCHES: Readonly<Record<string, (program: readonly string[]) => string>> = {
  '--squirrel-install': registrationFile,
  '--squirrel-updated': registrationFile,
  '--squirrel-uninstall': removalFile,
}

/** Does what the Windows installer starts the program for; false when somebody else started it. */
export async function serveInstaller(
  [launch = '']: readonly string[],
  program: readonly string[],
): Promise<boolean> {
  if (process.platform !== 'win32' || !Object.hasOwn(INSTALLER_LAUNCHES, launch)) return false
  await importFile(INSTALLER_LAUNCHES[launch]!(program)).catch(error => console.error(error))
  return true
}
