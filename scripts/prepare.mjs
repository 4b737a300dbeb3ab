import { accessSync, constants, readFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { giveUp, root, run } from './process.mjs'

const MINUTES = 10

const readJson = file => JSON.parse(readFileSync(join(root, file), 'utf8'))

function requireNode() {
  const oldest = readJson('package.json').engines.node.replace('>=', '')
  const { node } = process.versions
  if (node.localeCompare(oldest, 'en', { numeric: true }) >= 0) return
  giveUp(`Corvella needs Node.js ${oldest} or newer, and this is ${node}.`)
}

function hasPackages() {
  try {
    const installed = readJson('node_modules/.package-lock.json').packages
    return Object.entries(readJson('package-lock.json').packages).every(
      ([path, { version, optional }]) =>
        path === '' || (installed[path] ? installed[path].version === version : optional),
    )
  } catch {
    return false
  }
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
  const others = { chromium: isUbuntu ? 'chromium-browser' : 'chromium', xprop: 'x11-utils', Xvfb: 'xvfb' }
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

/** Installs the npm packages of the lock file, unless they are there. */
export async function installPackages() {
  requireNode()
  if (hasPackages()) return
  console.log('Installing the npm packages. This can take some minutes.')
  // npm is a batch file on Windows, which only a shell can run.
  const shell = process.platform === 'win32'
  const install = () => run('npm', ['ci', '--include=dev'], { minutes: MINUTES, shell })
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

/** Makes the program ready to run, with these other programs beside it. */
export async function prepare(programs) {
  await installPackages()
  const { build } = await import('./build.mjs')
  await build()
  await installPrograms(programs)
}
