import { fileURLToPath } from 'node:url'
import { displayPrograms, useVirtualDisplay } from './display.mjs'
import { prepare } from './prepare.mjs'

const opensWindow = !process.argv.some(argument => ['-v', '--version'].includes(argument))
const lacksDisplay = process.platform === 'linux' && opensWindow && !process.env.DISPLAY

const programs = ['chromium', ...(lacksDisplay ? displayPrograms : [])]
await prepare(programs, { isForTests: false, showsPages: opensWindow })
if (lacksDisplay) await useVirtualDisplay()

const program = new URL('../dist/main.js', import.meta.url)
// From here on this process is the browser, started from the folder in which the user typed the command.
process.argv[1] = fileURLToPath(program)
process.chdir(process.env.INIT_CWD ?? process.cwd())
const { isBrowser } = await import(program.href)
if (lacksDisplay && (await isBrowser)) {
  const { DISPLAY, XAUTHORITY } = process.env
  console.log(`No display found. Corvella runs on a virtual one: DISPLAY=${DISPLAY} XAUTHORITY=${XAUTHORITY}`)
}
