import { homedir } from 'node:os'
import { delimiter, join } from 'node:path'

/** Where command-line tools are installed that a desktop's own search path does not name. */
const TOOL_FOLDERS = [
  join(homedir(), '.local/bin'),
  join(homedir(), '.claude/local'),
  join(homedir(), '.npm-global/bin'),
  '/opt/homebrew/bin',
  '/usr/local/bin',
  '/home/linuxbrew/.linuxbrew/bin',
  '/snap/bin',
]

export function extendSearchPath(path = ''): string {
  const folders = path.split(delimiter).filter(Boolean)
  return [...new Set([...folders, ...TOOL_FOLDERS])].join(delimiter)
}

interface PortChoice {
  environment: string | undefined
  setting: unknown
  isDefaultProfile: boolean
  args: readonly string[]
}

const portIn = (text = ''): number | undefined => (/^\d{1,5}$/.test(text) ? Number(text) : undefined)

/** The port on which other programs on this computer may drive the engine; none unless somebody asks for one. */
export function debuggingPort({
  environment,
  setting,
  isDefaultProfile,
  args,
}: PortChoice): number | undefined {
  const own = args.find(arg => arg.startsWith('--remote-debugging-port'))
  // Only here 0 lets the engine choose. Elsewhere it means none.
  if (own !== undefined) return portIn(own.split('=')[1])
  return portIn(environment || (isDefaultProfile && setting ? String(setting) : '')) || undefined
}
