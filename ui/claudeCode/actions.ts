import type { ClaudeSetupStatus, ConnectionTest } from '../../messages/claudeCode.ts'
import type { Outcome } from '../../messages/define.ts'
import { swallow } from '../util/debug.ts'
import { ipc } from '../util/ipc.ts'
import { isBridgeReady, isConnected } from './steps.ts'

const POLL_MS = 3000
const WAIT_LIMIT_MS = 15 * 60_000

const NO_TERMINAL = 'Could not open a terminal.'

type Action = 'install' | 'signin' | 'connect' | 'test' | 'live' | 'playwright'

export interface SetupState {
  status?: Outcome<ClaudeSetupStatus> | undefined
  test?: ConnectionTest | undefined
  live?: Outcome<{ answer: string }> | undefined
  /** No other action may begin meanwhile. */
  busy?: Action | 'all' | undefined
  note: string
}

/** A call that never arrived is shown like one that failed. */
const answerTo = <Answer>(call: Promise<Answer>) =>
  call.catch((error: Error) => ({ ok: false as const, error: error.message, command: undefined }))

/** What the wizard's buttons do. The work itself is the main process's. */
export function setupActions(view: { isOpen(): boolean; draw(state: SetupState): void }) {
  const state: SetupState = { note: '' }
  /** Each opening has its own: what an earlier one began must not free or block the buttons. */
  let opening = {}
  let isWalking = false
  let stopWaiting = () => {}

  function change(changes: Partial<SetupState>): void {
    Object.assign(state, changes)
    if (view.isOpen()) view.draw(state)
  }

  async function refresh(): Promise<ClaudeSetupStatus | undefined> {
    const status = await answerTo(ipc.invoke('ccsetup:status'))
    if (view.isOpen()) change({ status })
    return status.ok ? status : undefined
  }

  async function whileBusy<Value>(busy: Action, work: () => Promise<Value>): Promise<Value> {
    const begunIn = opening
    if (view.isOpen()) change({ busy })
    const value = await work()
    if (opening === begunIn) state.busy = isWalking ? 'all' : undefined
    return value
  }

  /** The user is at work in a terminal. Gives whether they have finished. */
  async function waitFor(isDone: (status: ClaudeSetupStatus) => boolean): Promise<boolean> {
    let isStopped = !view.isOpen()
    const stopped = new Promise<undefined>(resolve => {
      stopWaiting = () => {
        isStopped = true
        resolve(undefined)
      }
    })
    for (const started = Date.now(); !isStopped; ) {
      await Promise.race([stopped, new Promise(resolve => setTimeout(resolve, POLL_MS))])
      const status = isStopped ? undefined : await Promise.race([stopped, refresh()])
      if (isStopped) break
      if (status && isDone(status)) {
        state.note = ''
        return true
      }
      if (Date.now() - started > WAIT_LIMIT_MS) {
        state.note = 'Still waiting. Finish in the terminal window, then press "Check again".'
        break
      }
    }
    return false
  }

  async function inTerminal(
    step: 'install' | 'signin',
    note: string,
    isDone: (status: ClaudeSetupStatus) => boolean,
  ) {
    const hasFinished = await whileBusy(step, async () => {
      const answer: Outcome & { command?: string | undefined } = await answerTo(ipc.invoke(`ccsetup:${step}`))
      change({ note: answer.ok ? note : (answer.error || NO_TERMINAL) + byHand(answer.command) })
      return answer.ok && waitFor(isDone)
    })
    change({})
    return hasFinished
  }

  function byHand(command: string | undefined): string {
    if (!command) return ''
    const isWindows = state.status?.ok && state.status.platform === 'win32'
    return `${isWindows ? ' Run this yourself in PowerShell: ' : ' Open a terminal yourself and run: '}${command}`
  }

  const install = () =>
    inTerminal(
      'install',
      'A terminal window is installing Claude Code. Keep it open until it finishes; this page notices when it is done.',
      status => status.installed,
    )

  const signIn = () =>
    inTerminal(
      'signin',
      'In the Claude Code window, choose your sign-in method (or type /login) and finish in the web page it opens. This page notices when you are signed in. You can close that window afterwards.',
      status => status.signedIn,
    )

  async function connect(): Promise<boolean> {
    const answer = await whileBusy('connect', () => answerTo(ipc.invoke('ccsetup:connect')))
    state.note = answer.ok
      ? 'Added. New Claude Code sessions can use this browser.'
      : answer.error || 'Could not connect.'
    state.test = undefined
    await refresh()
    return answer.ok
  }

  async function runTest(): Promise<boolean> {
    state.note = 'Testing: Claude Code is connecting to the browser (up to a minute)...'
    const answer = await whileBusy('test', () => answerTo(ipc.invoke('ccsetup:test')))
    const test = answer.ok ? answer : { connected: false, detail: answer.error }
    change({ test, note: '' })
    return test.connected
  }

  async function liveTest(): Promise<void> {
    state.live = undefined
    state.note =
      'Claude Code is using the browser: it lists your open tabs (this uses your Claude plan, usually 10 to 40 seconds)...'
    change({ live: await whileBusy('live', () => answerTo(ipc.invoke('ccsetup:tryIt'))), note: '' })
  }

  async function useForAgent(): Promise<void> {
    state.note = (await ipc.invoke('agent:setEngine', 'claude-code').catch(swallow))
      ? 'The agent panel now runs on Claude Code (wand button or Ctrl+Shift+A).'
      : 'Could not change the agent engine.'
    await refresh()
  }

  async function forgetAlwaysAllow(): Promise<void> {
    await ipc.invoke('agent:forgetBridgeApprovals')
    state.note = 'Done. Corvella will ask again the next time an app wants to use it.'
    await refresh()
  }

  async function openTerminal(): Promise<void> {
    const answer = await answerTo(ipc.invoke('ccsetup:terminal'))
    if (!answer.ok) change({ note: answer.error || NO_TERMINAL })
  }

  async function playwright(isOn: boolean): Promise<void> {
    state.note = isOn ? 'Turning on Playwright for Claude Code...' : 'Turning it off...'
    const answer = await whileBusy('playwright', () => answerTo(ipc.invoke('ccsetup:playwright', isOn)))
    const [afterRestart, atOnce] = isOn
      ? [
          'Added to Claude Code. Restart Corvella once to open the Playwright connection.',
          'On. New Claude Code sessions have the corvella-playwright tools.',
        ]
      : ['Removed from Claude Code. Restart Corvella to close the connection.', 'Off.']
    if (answer.ok) state.note = answer.restartNeeded ? afterRestart : atOnce
    else state.note = answer.error || 'Something went wrong.'
    await refresh()
  }

  /** Halts at the first step that can't be finished. */
  async function walk(): Promise<void> {
    if ((await refresh())?.installed === false && !(await install())) return
    if ((await refresh())?.signedIn === false && !(await signIn())) return
    const status = await refresh()
    if (!status || !isBridgeReady(status)) return
    if (!isConnected(status) && !(await connect())) return
    if (!(await runTest())) return
    if (status.engine !== 'claude-code') await useForAgent()
    state.note =
      'All set. Open Claude Code and ask it to use the corvella browser, or press "Run a live test".'
  }

  async function setupAll(): Promise<void> {
    const begunIn = opening
    isWalking = true
    change({ busy: 'all' })
    await walk()
    if (opening !== begunIn) return change({})
    isWalking = false
    change({ busy: undefined })
  }

  return {
    install,
    signIn,
    connect,
    runTest,
    liveTest,
    useForAgent,
    forgetAlwaysAllow,
    openTerminal,
    playwright,
    setupAll,
    cancelWait() {
      state.note = ''
      stopWaiting()
    },
    relaunch: () => ipc.send('ccsetup:relaunch'),
    checkAgain() {
      state.test = undefined
      state.note = ''
      refresh()
    },
    onOpen() {
      change({ status: undefined, test: undefined, live: undefined, note: '' })
      refresh()
    },
    onClose() {
      stopWaiting()
      opening = {}
      isWalking = false
      state.busy = undefined
    },
  }
}
