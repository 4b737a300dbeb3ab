import { spawnSync } from 'node:child_process'
import { mkdtempSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { delimiter, dirname, join, sep } from 'node:path'

/** All that tests learn of the environment. A list of what to hide would miss the next tool's secret. */
const PASSED_ON =
  /^(TMPDIR|TE?MP|TERM|CI|NO_COLOR|FORCE_COLOR|NODE_DEBUG|CORVELLA_CHROMIUM|CORVELLA_SYNC_SEEDS|SYSTEMROOT|COMSPEC|PATHEXT|PROGRAMFILES.*)$/i

/** The variables that make a new, empty folder the home. Without XDG variables, those folders lie in it too. */
export function emptyHome() {
  const home = mkdtempSync(join(tmpdir(), 'home-'))
  if (process.platform !== 'win32') return { HOME: home }
  return { HOME: home, USERPROFILE: home, APPDATA: home, LOCALAPPDATA: home }
}

/** An environment with nothing of the person who runs the tests. */
export function testEnvironment() {
  const folders = (process.env.PATH ?? '').split(delimiter)
  const outsideHome = folders.filter(folder => !folder.startsWith(homedir() + sep))
  return {
    ...Object.fromEntries(Object.entries(process.env).filter(([name]) => PASSED_ON.test(name))),
    ...emptyHome(),
    PATH: [...new Set([dirname(process.execPath), ...outsideHome])].join(delimiter),
    LANG: 'C.UTF-8',
    CORVELLA_NO_LAUNCH_MUSIC: '1',
    // Without an address, the libraries go looking for the desktop's bus, where the keyring is.
    DBUS_SESSION_BUS_ADDRESS: 'disabled:',
  }
}

/** The programs that a closed network is made with. */
export const networkPrograms = ['ip', 'unshare']

const SET_UP = `
  set -e
  ip link set lo up
  # With loopback alone, Chromium tells every page that it is offline. This cable leads back to itself.
  if ip link add name here type veth peer name there 2>/dev/null; then
    # An IPv6 address would come seconds later, and Chromium drops its requests when the network changes.
    for end in here there; do ip link set "$end" addrgenmode none up; done
    ip address add 192.0.2.1/32 dev here
  fi
  # Displays are numbered anew in each network, and would replace the socket of the real one.
  mkdir -p -m 1777 /tmp/.X11-unix
  mount -t tmpfs none /tmp/.X11-unix
  exec "$@"`

/**
 * The words to put before a command so that it reaches only its own loopback; none where the system allows no such
 * network. An ordinary user is root while it is set up, and the same user again for the command.
 */
export function closedNetwork() {
  if (process.platform !== 'linux') return []
  const [user, group] = [process.getuid(), process.getgid()]
  const asRoot = user === 0 ? [] : ['--map-root-user']
  const asUser = user === 0 ? [] : ['unshare', `--map-user=${user}`, `--map-group=${group}`]
  const words = ['unshare', ...asRoot, '--net', '--mount', 'sh', '-c', SET_UP, 'sh', ...asUser]
  return spawnSync(words[0], [...words.slice(1), 'true']).status === 0 ? words : []
}
