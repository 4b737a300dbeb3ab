import { createHash } from 'node:crypto'

/**
 * The window interface is an app that Chromium installs from a server of ours. Its id is the origin under which
 * the engine files every tab's cookies and storage: it must never change.
 */
const ID_SEED = 'corvella interface'

/** A made-up name, mapped to the port of this launch: the installed app remembers the name, not the port. */
export const APP_HOST = 'corvella-ui.localhost'

function base32(bytes: Uint8Array): string {
  const alphabet = 'abcdefghijklmnopqrstuvwxyz234567'
  const bits = Array.from(bytes, byte => byte.toString(2).padStart(8, '0')).join('')
  return bits.replace(/.{5}/g, five => alphabet[Number.parseInt(five, 2)]!)
}

/** 32 bytes of our choice and the ending that marks an app served by a local server. */
export const APP_ORIGIN = `isolated-app://${base32(
  Buffer.concat([createHash('sha256').update(ID_SEED).digest(), Buffer.from([0, 0, 2])]),
)}`

/** What tab pages may ask for. The engine refuses, without a word, what the window's app does not open to all. */
const OPEN_TO_PAGES = [
  'autoplay',
  'camera',
  'clipboard-read',
  'clipboard-write',
  'display-capture',
  'encrypted-media',
  'fullscreen',
  'gamepad',
  'geolocation',
  'hid',
  'idle-detection',
  'local-fonts',
  'microphone',
  'midi',
  'picture-in-picture',
  'publickey-credentials-create',
  'publickey-credentials-get',
  'screen-wake-lock',
  'storage-access',
  'web-share',
  'xr-spatial-tracking',
]
const FOR_THE_WINDOW = [
  'controlled-frame',
  'cross-origin-isolated',
  // Without it a sound of the interface neither starts nor fails.
  'media-playback-while-not-visible',
  'window-management',
]

/**
 * Chromium puts the app's name before a window's title, unless the title begins with it. An invisible name lets the
 * window be called after its page alone.
 */
export const INVISIBLE_NAME = '\u2060'

/** Chromium takes changes of name, icon and display only with a new version and a detour: treat them as fixed. */
export const MANIFEST = {
  name: INVISIBLE_NAME,
  short_name: 'Corvella',
  version: '1.0.0',
  id: '/',
  scope: '/',
  start_url: '/',
  display: 'standalone',
  display_override: ['unframed'],
  icons: [{ src: '/icon.svg', sizes: '256x256', type: 'image/svg+xml' }],
  permissions_policy: Object.fromEntries([
    ...FOR_THE_WINDOW.map(feature => [feature, ['self']]),
    ...OPEN_TO_PAGES.map(feature => [feature, ['*']]),
  ]) as Record<string, string[]>,
}
