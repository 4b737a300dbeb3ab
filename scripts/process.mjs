import { spawn } from 'node:child_process'
import { fileURLToPath } from 'node:url'

/** The project's folder, where every command runs. */
export const root = fileURLToPath(new URL('..', import.meta.url))

/** Ends the script with one sentence for the person who started it. */
export function giveUp(sentence) {
  console.error(sentence)
  process.exit(1)
}

/** Runs a command on this terminal and says whether it succeeded within its minutes. */
export function run(command, args, { minutes, ...options }) {
  return new Promise(resolve => {
    const child = spawn(command, args, { cwd: root, stdio: 'inherit', ...options })
    const limit = setTimeout(() => {
      console.error(`Ended after ${minutes} minutes: ${command} … ${args.at(-1)}`)
      child.kill()
    }, minutes * 60_000)
    const finish = succeeded => {
      clearTimeout(limit)
      resolve(succeeded)
    }
    child.once('error', () => finish(false))
    child.once('exit', code => finish(code === 0))
  })
}
