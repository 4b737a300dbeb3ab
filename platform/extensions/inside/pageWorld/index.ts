import type { ScriptRule } from '../../shared/wire.ts'
import { atStage, runsHere } from '../scriptChoice.ts'

/** Runs the content scripts that ask for the page's own world. The host wraps this in a function that gives them. */
declare const scripts: [ScriptRule, () => void][]

for (const [rule, run] of scripts) {
  if (!runsHere(rule)) continue
  atStage(rule.runAt, () => {
    try {
      run.call(globalThis)
    } catch (error) {
      reportError(error)
    }
  })
}
