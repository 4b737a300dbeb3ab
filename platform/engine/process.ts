import { type ChildProcess, spawn } from 'node:child_process'
import type { Readable, Writable } from 'node:stream'
import { type Connection, connect } from '../protocol/connection.ts'
import { LOCAL_PAGES } from '../shared/origin.ts'
import { APP_HOST } from './app.ts'
import type { EngineFolders } from './profile.ts'

/** The reason that calls and sessions end with when the whole engine is gone. */
export const ENGINE_ENDED = 'the web engine has ended'

/** A start that cannot work, said in one sentence for the user. */
export class StartError extends Error {
  override name = 'StartError'
}

export interface EngineSwitches {
  /** Interface language, such as "de". */
  language?: string
  userAgent?: string
  /** The engine's own developer port, on this computer only. */
  debuggingPort?: number
  autoplay?: boolean
  /** Windows have the system's title bar in place of the interface's own. */
  hasTitleBar?: boolean
}

export interface EngineProcess {
  connection: Connection
  folders: EngineFolders
  /** Settles when Chromium has ended, with the last lines that it wrote. */
  ended: Promise<string>
  kill(): void
}

const WINDOWING = 'DesktopPWAsAdditionalWindowingControls,DesktopPWAsAdditionalWindowingControlsOnMove'

/** Heeds a policy by which a frame can't take the keyboard by itself. Without the policy nothing changes for a page. */
const KEYBOARD_POLICY = 'BlockingFocusWithoutUserActivation'

/** Services of the engine's maker, which it would call with what the user visits and types. */
const CALLING_HOME = [
  'AutofillServerCommunication',
  'MediaRouter',
  'NetworkTimeServiceQuerying',
  'OptimizationHints',
  'OptimizationGuideModelExecution',
  'OptimizationGuideOnDeviceModel',
  'Translate',
]
/** The engine keeps a process ready for a page of a kind that we never show: neither windows nor guests can use it. */
const SPARE_PROCESS = 'SpareRendererForSitePerProcess'
/** The notice on how to leave full screen names the app first, whose name can't be seen: only a dash is. */
const NAME_IN_NOTICE = 'FullscreenBubbleShowOrigin'
/** For the services that have no switch. The engine refuses this port before it asks any server or proxy. */
const NOWHERE = 'https://nowhere.invalid:1/'

/** "en-US" is followed by "en", for the sites that know no regions. */
const acceptedLanguages = (language: string) => [...new Set([language, language.split('-')[0]])].join(',')

/** On Linux the engine takes its own texts, such as "Choose File", and the formats of pages from here, not from --lang. */
const languageVariable = ({ language }: EngineSwitches) =>
  language && { LANGUAGE: language.replace('-', '_') }

function switchesFor(folders: EngineFolders, port: number, wanted: EngineSwitches): string[] {
  return [
    '--remote-debugging-pipe',
    `--user-data-dir=${folders.data}`,
    '--class=Corvella',
    '--no-startup-window',
    // The proxy follows a setting of ours, and not the system's.
    '--no-proxy-server',
    '--no-first-run',
    '--no-default-browser-check',
    `--enable-features=IsolatedWebApps,IsolatedWebAppDevMode,ControlledFrame,${WINDOWING}`,
    `--enable-blink-features=${WINDOWING},${KEYBOARD_POLICY}`,
    // The pipe alone makes every page take the user for a robot.
    '--disable-blink-features=AutomationControlled',
    `--host-resolver-rules=MAP ${APP_HOST}:80 127.0.0.1:${port}`,
    '--enable-unsafe-extension-debugging',
    '--disable-background-networking',
    // It would load its error page anew after a second. A client then never hears that a slow one has loaded.
    '--disable-auto-reload',
    '--disable-backgrounding-occluded-windows=true',
    '--disable-component-update',
    '--disable-sync',
    '--disable-domain-reliability',
    '--allow-browser-signin=false',
    `--disable-features=${[...CALLING_HOME, SPARE_PROCESS, NAME_IN_NOTICE].join(',')}`,
    `--gaia-url=${NOWHERE}`,
    `--gcm-checkin-url=${NOWHERE}`,
    `--component-updater=url-source=${NOWHERE}`,
    // A guest that goes to the engine's own store of extensions ends the whole engine.
    '--apps-gallery-url=https://store.invalid/',
    `--unsafely-treat-insecure-origin-as-secure=*.${LOCAL_PAGES}`,
    // A developer's own server rarely has a certificate that others vouch for.
    '--allow-insecure-localhost',
    // A page would get no keys until it has painted, and each would run one of Chromium's own commands.
    '--allow-pre-commit-input',
    // A pinch inside a page would zoom the whole window.
    '--disable-pinch',
    // A private page would leave a folder of compiled shaders under its partition's name.
    '--disable-gpu-shader-disk-cache',
    // Placing windows relies on the X server, which Wayland desktops offer too.
    ...(process.platform === 'linux' ? ['--ozone-platform=x11'] : []),
    // Chromium refuses to start as root with its sandbox on.
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    ...(wanted.language
      ? [`--lang=${wanted.language}`, `--accept-lang=${acceptedLanguages(wanted.language)}`]
      : []),
    ...(wanted.userAgent ? [`--user-agent=${wanted.userAgent}`] : []),
    ...(wanted.autoplay ? ['--autoplay-policy=no-user-gesture-required'] : []),
    ...(wanted.debuggingPort === undefined
      ? []
      : [`--remote-debugging-port=${wanted.debuggingPort}`, '--remote-debugging-address=127.0.0.1']),
  ]
}

function lastLines(stream: Readable): () => string {
  let text = ''
  stream.setEncoding('utf8')
  stream.on('data', (more: string) => {
    text = (text + more).slice(-2000)
  })
  return () => text
}

export function startChromium(
  executable: string,
  folders: EngineFolders,
  port: number,
  wanted: EngineSwitches,
): EngineProcess {
  const child: ChildProcess = spawn(executable, switchesFor(folders, port, wanted), {
    env: { ...folders.environment, ...languageVariable(wanted) },
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
  })
  const output = lastLines(child.stderr!)
  const connection = connect(child.stdio[3] as Writable, child.stdio[4] as Readable)
  const ended = new Promise<string>(resolve => {
    child.once('error', error => resolve(error.message))
    child.once('exit', () => resolve(output()))
  })
  ended.then(() => connection.end(ENGINE_ENDED))
  return { connection, folders, ended, kill: () => child.kill('SIGKILL') }
}
