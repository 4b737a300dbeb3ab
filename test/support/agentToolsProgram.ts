import { createServer } from 'node:http'
import { json } from 'node:stream/consumers'
import '../../main/start.ts'
import { runAlone, runningSession } from '../../main/agent/sessions.ts'
import { runTool } from '../../main/agent/tools/runTool.ts'
import { selectedContents } from '../../main/agent/tools/selectedTab.ts'
import { showMessageBox } from '../../main/windows/dialogs.ts'
import { windows } from '../../main/windows/windows.ts'

/** The browser with a door through which tests call the agent's tools in its first window, without a model. */

const firstWindow = () => windows.getAll()[0]!
let endTask = () => {}

/** What tests do besides calling tools. */
const extras: Record<string, (input: never) => unknown> = {
  setZoom({ factor }: { factor: number }) {
    selectedContents({ window: firstWindow() }).zoomFactor = factor
  },
  setWindowState: ({ state }: { state: 'minimized' | 'normal' }) => firstWindow().setState(state),
  showMessageBox: () => void showMessageBox({ message: 'Sure?', buttons: ['Yes', 'No'] }),
  beginTask: () =>
    void runAlone(firstWindow(), run => {
      run.begin()
      return new Promise(resolve => {
        endTask = resolve
      })
    }),
  endTask: () => endTask(),
}

createServer(async (request, response) => {
  const { name, input } = (await json(request)) as { name: string; input: never }
  const window = firstWindow()
  try {
    const output = await (extras[name]
      ? extras[name](input)
      : runTool({ window, session: runningSession(window) }, name, input))
    response.end(typeof output === 'string' ? output : JSON.stringify(output))
  } catch (error) {
    response.end(`Failed: ${(error as Error).message}`)
  }
})
  .listen(Number(process.env.TOOLS_PORT), '127.0.0.1')
  .unref()
