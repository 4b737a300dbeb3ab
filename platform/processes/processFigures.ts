import { readFile } from 'node:fs/promises'
import { swallow } from '../debug.ts'
import type { Engine } from '../engine/engine.ts'
import type { EngineTask } from '../services/engineHelper.ts'

export interface ProcessFigures {
  pid: number
  /** "Browser", "GPU", "Utility", "Tab" for every renderer, or another word of the engine's. */
  type: string
  name: string
  /** In milliseconds since 1970. */
  created: number
  /** In bytes. */
  workingSet: number
  /** In bytes, on systems where it is what people look at. */
  privateMemory?: number
  /** In seconds, since the process began. */
  cpuTime: number
}

type SystemFigures = Pick<ProcessFigures, 'created' | 'workingSet' | 'privateMemory'>

/** The kernel counts in hundredths of a second for its users, whatever its own clock does. */
const TICK = 10
/** Counted from the first field behind the program's name, which may hold blanks itself. */
const START_FIELD = 19

let bootTime: Promise<number> | undefined
/** Stands in for the start of a process where the system is not asked. */
let firstSeen = new Map<number, number>()

const figureIn = (text: string, name: string) =>
  Number(new RegExp(`^${name}\\s+(\\d+)`, 'm').exec(text)?.[1] ?? 0)

async function askLinux(pid: number): Promise<SystemFigures> {
  bootTime ??= readFile('/proc/stat', 'utf8').then(text => figureIn(text, 'btime') * 1000)
  const read = (name: string) => readFile(`/proc/${pid}/${name}`, 'utf8')
  const [boot, stat, status] = await Promise.all([bootTime, read('stat'), read('status')])
  const started = Number(stat.slice(stat.lastIndexOf(')') + 2).split(' ')[START_FIELD])
  return { created: boot + started * TICK, workingSet: figureIn(status, 'VmRSS:') * 1024 }
}

function askEngine(pid: number, task: EngineTask | undefined): SystemFigures {
  const memory = pid === process.pid ? process.memoryUsage.rss() : (task?.memory ?? 0)
  const privateMemory = process.platform === 'win32' ? memory : undefined
  return { created: firstSeen.get(pid) ?? 0, workingSet: memory, privateMemory }
}

function typeOf(type: string, task: EngineTask | undefined): Pick<ProcessFigures, 'type' | 'name'> {
  if (type === 'browser') return { type: 'Browser', name: 'engine' }
  if (type === 'renderer') return { type: 'Tab', name: '' }
  // A utility goes by the name of its service: "network.mojom.NetworkService".
  if (!type.includes('.') && type !== 'utility') return { type, name: '' }
  return { type: 'Utility', name: task?.titles[0]?.replace(/^[^:]*: /, '') ?? type }
}

/** This process and all of the engine's; one that ends meanwhile is left out. */
export async function readProcesses(engine: Engine, tasks: readonly EngineTask[]): Promise<ProcessFigures[]> {
  const { processInfo } = await engine.browser.send('SystemInfo.getProcessInfo')
  const { user, system } = process.cpuUsage()
  const taskOf = (pid: number) => tasks.find(task => task.pid === pid)
  const all = [
    { pid: process.pid, type: 'Browser', name: '', cpuTime: (user + system) / 1e6 },
    ...processInfo.map(({ id, type, cpuTime }) => ({ pid: id, ...typeOf(type, taskOf(id)), cpuTime })),
  ]
  firstSeen = new Map(all.map(({ pid }) => [pid, firstSeen.get(pid) ?? Date.now()]))
  const figures = await Promise.all(
    all.map(async each => {
      const { pid } = each
      const more =
        process.platform === 'linux' ? await askLinux(pid).catch(swallow) : askEngine(pid, taskOf(pid))
      return more ? [{ ...each, ...more }] : []
    }),
  )
  return figures.flat()
}
