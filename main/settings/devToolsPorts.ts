import { settings } from './settings.ts'

export const USUAL_RAW_PORT = 9222

/** The port that was asked for, if a program may take it; else the one after the engine's own. */
export function chooseTabsPort(asked: unknown, rawPort: number): number {
  const port = Number(asked)
  return Number.isInteger(port) && port >= 1024 && port <= 65535 ? port : rawPort + 1
}

/** What other programs are set up with: it must not depend on how the browser was started this once. */
export const tabsPortInSettings = (): number =>
  chooseTabsPort(settings.get('playwrightTabsPort'), Number(settings.get('playwrightPort')) || USUAL_RAW_PORT)
