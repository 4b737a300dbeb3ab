import { posix } from 'node:path'
import { isRecord } from '../../messages/define.ts'
import { ORIGINAL_MANIFEST } from './shared/wire.ts'
import { WITHHELD } from './shared/withheld.ts'

/** As its author wrote it: any member may hold anything. */
export type Manifest = Record<string, unknown>

export const textsOf = (list: unknown): string[] =>
  Array.isArray(list) ? list.filter(entry => typeof entry === 'string') : []

export const recordsOf = (list: unknown): Record<string, unknown>[] =>
  Array.isArray(list) ? list.filter(isRecord) : []

export const isHostPattern = (text: string): boolean =>
  /^(?:<all_urls>|(?:\*|https?|file|ftp|wss?):\/\/|urn:)/.test(text)

/** An empty page, which every copy has: the host works in it with the extension's rights. */
export const HOST_PAGE = 'corvella-host.html'
const BACKGROUND_PAGE = 'corvella-background.html'
const CONTEXT_SCRIPT = 'corvella-context.js'
const WORKER = 'corvella-worker.js'

/** The host serves these. The engine's own would show an extension our windows, and in them private tabs. */
const SERVED_BY_HOST = [
  ...['activeTab', 'contextMenus', 'cookies', 'menus', 'notifications', 'offscreen', 'scripting'],
  ...['tabs', 'windows'],
  ...['webNavigation', 'webRequest', 'webRequestAuthProvider', 'webRequestBlocking'],
]

/** The engine can't be told of a permission that is granted later. These it gives without a question anyway. */
const HARMLESS = ['alarms', 'idle', 'storage', 'unlimitedStorage']

/** What the host carries out itself, and what would act on the engine's own windows. */
const LEFT_OUT = [
  ...['action', 'applications', 'browser_action', 'browser_specific_settings', 'chrome_settings_overrides'],
  ...['chrome_url_overrides', 'commands', 'content_scripts', 'devtools_page', 'incognito', 'omnibox'],
  ...[
    'optional_host_permissions',
    'optional_permissions',
    'options_page',
    'options_ui',
    'page_action',
    'side_panel',
    'update_url',
  ],
]

const OLD_POLICY = { extension_pages: "script-src 'self' 'wasm-unsafe-eval'; object-src 'self'" }

/** Every site, but neither files nor the right to photograph a window. */
const forEngine = (patterns: string[]) =>
  patterns.flatMap(pattern => {
    if (pattern === '<all_urls>') return ['*://*/*']
    return /^(?:\*|https?|wss?):\/\//.test(pattern) ? [pattern] : []
  })

export interface Conversion {
  manifest: Manifest
  /** What the copy has beside the extension's own files. */
  files: Record<string, string>
  /** The page that stands in for a background page of version 2. */
  backgroundPage?: string
  warnings: string[]
}

function convertBackground({ background, manifest_version }: Manifest, contextScript: string) {
  const files: Record<string, string> = {}
  if (!isRecord(background)) return { files }
  const { service_worker: worker, page, scripts, type } = background
  if (typeof worker === 'string') {
    // Beside the real one, so that what that imports is found.
    const wrapper = posix.join('/', posix.dirname(worker), WORKER).slice(1)
    const [first, second] = [`/${CONTEXT_SCRIPT}`, `./${posix.basename(worker)}`].map(path =>
      JSON.stringify(path),
    )
    files[CONTEXT_SCRIPT] = contextScript
    files[wrapper] =
      type === 'module' ? `import ${first}\nimport ${second}\n` : `importScripts(${first}, ${second})\n`
    return { files, background: { service_worker: wrapper, type } }
  }
  if (manifest_version !== 2) return { files, background }
  if (typeof page === 'string') return { files, backgroundPage: page }
  if (!Array.isArray(scripts)) return { files }
  const tags = textsOf(scripts).map(path => `<script src="${encodeURI(posix.join('/', path))}"></script>`)
  files[BACKGROUND_PAGE] = `<!doctype html><meta charset="utf-8"><body>${tags.join('')}`
  return { files, backgroundPage: BACKGROUND_PAGE }
}

/** The manifest that the engine gets: version 3, and without all that concerns tabs and windows. */
export function convertManifest(original: Manifest, key: Buffer, contextScript: string): Conversion {
  const isOld = original.manifest_version === 2
  const [required, optional] = [textsOf(original.permissions), textsOf(original.optional_permissions)]
  const hosts = isOld ? required.filter(isHostPattern) : textsOf(original.host_permissions)
  const isForEngine = (name: string) =>
    !isHostPattern(name) && ![...SERVED_BY_HOST, ...WITHHELD].includes(name)
  const resources = isOld
    ? [{ resources: textsOf(original.web_accessible_resources), matches: ['<all_urls>'] }]
    : recordsOf(original.web_accessible_resources).map(({ use_dynamic_url: _, ...entry }) => entry)
  const { files, background, backgroundPage } = convertBackground(original, contextScript)

  const manifest: Manifest = {
    ...Object.fromEntries(Object.entries(original).filter(([name]) => !LEFT_OUT.includes(name))),
    ...(isOld && { manifest_version: 3, content_security_policy: OLD_POLICY }),
    key: key.toString('base64'),
    background,
    permissions: [...required.filter(isForEngine), ...optional.filter(name => HARMLESS.includes(name))],
    host_permissions: forEngine(hosts),
    // The last lets our windows show its pages.
    web_accessible_resources: [...resources, { resources: ['*'], matches: ['isolated-app://*/*'] }],
    [ORIGINAL_MANIFEST]: original,
  }
  const warnings = [...required, ...optional]
    .filter(name => WITHHELD.includes(name))
    .map(name => `Permission '${name}' is not available in Corvella.`)
  return { manifest, files: { ...files, [HOST_PAGE]: '<!doctype html>' }, backgroundPage, warnings }
}
