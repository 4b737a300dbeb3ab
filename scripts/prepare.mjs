import {
  accessSync,
  constants,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { delimiter, join } from 'node:path'
import { giveUp, root, run } from './process.mjs'

const MINUTES = 10
const DAY = 24 * 60 * 60 * 1000

const readJson = file => JSON.parse(readFileSync(join(root, file), 'utf8'))

function requireNode() {
  const oldest = readJson('package.json').engines.node.replace('>=', '')
  const { node } = process.versions
  if (node.localeCompare(oldest, 'en', { numeric: true }) >= 0) return
  giveUp(`Corvella needs Node.js ${oldest} or newer, and this is ${node}.`)
}

function hasPackages(folder) {
  const record = join(folder, 'node_modules/.package-lock.json')
  const installed = existsSync(join(root, record)) ? readJson(record).packages : {}
  return Object.entries(readJson(join(folder, 'package-lock.json')).packages).every(
    ([path, { version, optional }]) =>
      path === '' || (installed[path] ? installed[path].version === version : optional),
  )
}

function isOnPath(program) {
  return (process.env.PATH ?? '').split(delimiter).some(folder => {
    try {
      accessSync(join(folder, program), constants.X_OK)
      return true
    } catch {
      return false
    }
  })
}

function packageOf(program) {
  const isUbuntu = /^ID=ubuntu$/m.test(readFileSync('/etc/os-release', 'utf8'))
  const others = {
    chromium: isUbuntu ? 'chromium-browser' : 'chromium',
    'dbus-daemon': 'dbus',
    'dbus-send': 'dbus',
    'gnome-keyring-daemon': 'gnome-keyring',
    icotool: 'icoutils',
    ip: 'iproute2',
    lnkinfo: 'liblnk-utils',
    ps: 'procps',
    unshare: 'util-linux',
    xprop: 'x11-utils',
    Xvfb: 'xvfb',
    zbarimg: 'zbar-tools',
  }
  return others[program] ?? program
}

async function installWithApt(programs) {
  if (!isOnPath('apt-get')) return false
  const packages = programs.map(packageOf)
  console.log(`Installing ${packages.join(', ')} with apt.`)
  const [command, ...before] = process.getuid() === 0 ? ['apt-get'] : ['sudo', 'apt-get']
  const apt = (...args) =>
    run(command, [...before, ...args], {
      minutes: MINUTES,
      env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
      // Its errors are enough.
      stdio: ['inherit', 'ignore', 'inherit'],
    })
  // One broken source among the computer's others is no reason to stop.
  await apt('update')
  return apt('install', '-y', ...packages)
}

/** Installs the npm packages of a folder's lock file, unless they are there. */
export async function installPackages(folder = '.') {
  requireNode()
  if (hasPackages(folder)) return
  console.log(`Installing the npm packages of ${join(folder, 'package.json')}. This can take some minutes.`)
  // npm is a batch file on Windows, which only a shell can run.
  const shell = process.platform === 'win32'
  const cwd = join(root, folder)
  // "ci" would throw away and compile anew what is there already.
  const command = existsSync(join(cwd, 'node_modules/.package-lock.json')) ? ['install', '--no-save'] : ['ci']
  const install = () => run('npm', [...command, '--include=dev'], { minutes: MINUTES, shell, cwd })
  if (await install()) return
  // npm compiles a package that has no ready binary for this computer.
  const compilers = ['g++', 'make', 'python3'].filter(name => !isOnPath(name))
  if (compilers.length > 0 && (await installWithApt(compilers)) && (await install())) return
  giveUp('The npm packages could not be installed: the lines above say why.')
}

async function installPrograms(programs) {
  const { findChromium } = await import('../dist/executable.js')
  const hasChromium = process.env.CORVELLA_CHROMIUM || findChromium()
  const missing = programs.filter(name => !(name === 'chromium' ? hasChromium : isOnPath(name)))
  if (missing.length === 0 || (await installWithApt(missing))) return
  giveUp(
    `Corvella needs ${missing.join(', ')} on this computer: please install what is missing, then try again.`,
  )
}

/** Without the lists the browser still starts; the updater says what went wrong. A user waits for that once a day. */
async function fetchFilterLists(isForTests) {
  if (readdirSync(join(root, 'ext/filterLists')).some(name => /^easylist.*\.txt$/.test(name))) return
  const lastFailure = join(root, 'node_modules/.filterListsFailed')
  if (!isForTests && existsSync(lastFailure) && Date.now() - statSync(lastFailure).mtimeMs < DAY) return
  console.log('Fetching the lists of ads and trackers.')
  const updater = ['--import', 'tsx', 'ext/filterLists/update.ts', ...(isForTests ? ['--debian'] : [])]
  if (!(await run(process.execPath, updater, { minutes: MINUTES }))) writeFileSync(lastFailure, '')
}

/** Unpacks the extensions that tests run against, without installing them. The tests that need one fail without it. */
export async function fetchRealExtensions() {
  const names = ['webext-ublock-origin-chromium', 'webext-keepassxc-browser']
  const target = join(root, 'test/node_modules/.debian')
  const missing = names.filter(name => !existsSync(join(target, name)))
  if (missing.length === 0 || !isOnPath('apt-get')) return
  console.log(`Fetching ${missing.join(', ')}.`)
  mkdirSync(target, { recursive: true })
  const inTarget = (command, ...args) =>
    run(command, args, { minutes: MINUTES, cwd: target, stdio: 'ignore' })
  const download = () => inTarget('apt-get', 'download', ...missing)
  // A new computer knows no packages yet, and an old one versions that are gone.
  if (!(await download())) await inTarget('apt-get', 'update').then(download)
  for (const archive of readdirSync(target).filter(name => name.endsWith('.deb'))) {
    await inTarget('dpkg-deb', '-x', archive, archive.split('_')[0])
    rmSync(join(target, archive))
  }
}

/** Makes the program ready to run, with these other programs beside it. */
export async function prepare(programs, { isForTests = true, showsPages = true } = {}) {
  await installPackages()
  const { build } = await import('./build.mjs')
  await build()
  await installPrograms(programs)
  if (showsPages) await fetchFilterLists(isForTests)
}
