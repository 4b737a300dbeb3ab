import { RECEIVER, type WorldReceiver, type WorldStart } from '../../shared/wire.ts'
import { connect, globals, receive, tell } from '../line.ts'
import { atStage, runsHere } from '../scriptChoice.ts'
import { makeChrome } from './chrome.ts'
import { showFramedPages } from './framedPages.ts'
import { liftPagePolicy } from './pagePolicy.ts'
import { runScript } from './runScript.ts'
import { addStyle, removeStyle } from './styles.ts'

/**
 * Runs at the start of every document of a normal tab, in a world for each extension. The host wraps it in a function
 * that gives it `start`.
 */
declare const start: WorldStart

let isFurnished = false

/** Most documents never see a script of most extensions. */
function furnish(): void {
  if (isFurnished) return
  isFurnished = true
  const chrome = makeChrome(start)
  for (const name of ['chrome', 'browser']) {
    Object.defineProperty(globalThis, name, { value: chrome, configurable: true, writable: true })
  }
  liftPagePolicy(start.id)
  if (start.hasFramedPages) showFramedPages()
  addEventListener('error', ({ message, filename, lineno }) => {
    if (filename?.startsWith('chrome-extension:')) tell('content.error', message, filename, lineno)
  })
}

function runOwn(code: string): void {
  furnish()
  try {
    runScript(code)
  } catch (error) {
    console.error(error)
    const [, url, line] = /(chrome-extension:[^\s:]+):(\d+)/.exec((error as Error)?.stack ?? '') ?? []
    tell('content.error', `Uncaught ${error}`, url, Number(line))
  }
}

if (!(RECEIVER in globals)) {
  const receiver: WorldReceiver = {
    receive,
    connect,
    reach: stage => new Promise(resolve => atStage(stage, resolve)),
    async run(code) {
      furnish()
      return runScript(code)
    },
    addStyle,
    removeStyle,
    document,
  }
  Object.defineProperty(globalThis, RECEIVER, { value: Object.freeze(receiver) })

  for (const { css, js, runAt } of start.scripts.filter(runsHere)) {
    if (css) atStage('document_start', () => addStyle(css))
    if (js) atStage(runAt, () => runOwn(js))
  }
}
