const MAX_LABELS = 4

const HISTORY = 'Read your browsing history'
const REQUESTS = 'Block or change network requests on sites it can access'
const COMPUTER = 'Read information about your computer'

const PERMISSION_WORDS = new Map(
  Object.entries({
    tabs: HISTORY,
    history: 'Read and change your browsing history',
    webNavigation: HISTORY,
    topSites: 'Read a list of your most visited sites',
    bookmarks: 'Read and change your bookmarks',
    cookies: 'Read and change cookies on sites it can access',
    downloads: 'Manage your downloads',
    'downloads.open': 'Open files you downloaded',
    notifications: 'Show notifications',
    clipboardRead: 'Read what you copy and paste',
    clipboardWrite: 'Change what you copy and paste',
    geolocation: 'Detect your physical location',
    management: 'Manage your apps, extensions and themes',
    nativeMessaging: 'Talk to programs installed on your computer',
    privacy: 'Change your privacy settings',
    proxy: 'Control your proxy settings',
    debugger: 'Access the page debugger, and read and change all your data on all websites',
    contentSettings:
      'Change which sites can use cookies, JavaScript, plugins, location, camera and microphone',
    declarativeNetRequest: 'Block content on any page',
    declarativeNetRequestWithHostAccess: REQUESTS,
    declarativeNetRequestFeedback: 'See which requests it blocked',
    webRequest: 'See network requests on sites it can access',
    webRequestBlocking: REQUESTS,
    activeTab: 'Access the page you are on when you click it',
    identity: 'Know your account identity (not supported in Corvella)',
    'identity.email': 'Know your email address',
    pageCapture: 'Save pages you visit',
    tabCapture: 'Capture what is shown in a tab',
    desktopCapture: 'Capture what is shown on your screen',
    tts: 'Read text aloud',
    ttsEngine: 'Read all text spoken with synthesized speech',
    sessions: 'Read your recently closed tabs',
    system: COMPUTER,
    'system.cpu': COMPUTER,
    'system.memory': COMPUTER,
    'system.storage': 'Identify and eject storage devices',
    favicon: 'Read the icons of sites you visit',
    readingList: 'Read and change your reading list',
    userScripts: 'Run scripts written by you or other people on pages',
  }),
)

const isHostPattern = (text: string) => text.includes('://') || text === '<all_urls>'

function hostLabel(pattern: string): string {
  if (pattern.startsWith('file://')) return 'your local files'
  const host = pattern.split('://')[1]?.split('/')[0] || pattern
  return host.startsWith('*.') ? `all ${host.slice(2)} sites` : host
}

function describeHosts(patterns: string[]): string[] {
  const labels = [...new Set(patterns.map(hostLabel))]
  if (labels.length === 0) return []
  if (labels.includes('*') || labels.includes('<all_urls>'))
    return ['Read and change all your data on all websites']
  const named = labels.length > MAX_LABELS ? labels.slice(0, MAX_LABELS - 1) : labels
  const more = labels.length > named.length ? ` and ${labels.length - named.length} more sites` : ''
  return [`Read and change your data on ${named.join(', ')}${more}`]
}

/** What an extension may do, in plain words. `others` names the permissions for which there are none. */
export function describePermissions(permissions: string[] = [], hostPermissions: string[] = []) {
  const names = permissions.filter(name => !isHostPattern(name))
  const hosts = describeHosts([...permissions, ...hostPermissions].filter(isHostPattern))
  const others = [...new Set(names.filter(name => !PERMISSION_WORDS.has(name)))]
  return {
    warnings: [...new Set([...hosts, ...names.flatMap(name => PERMISSION_WORDS.get(name) ?? [])])],
    others: others.length > 0 ? [`Also uses: ${others.join(', ')}`] : [],
  }
}
