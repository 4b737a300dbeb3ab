import { once } from 'node:events'
import { Worker } from 'node:worker_threads'
import { swallow } from '../../../platform/debug.ts'
import { builtFile, language } from '../../util/program.ts'
import type { FromPackageWorker, PackageTasks, ToPackageWorker } from '../worker.ts'

type ResultOf<Name extends keyof PackageTasks> = Awaited<ReturnType<PackageTasks[Name]>>

/** A package on its way in. A thread has it in memory and does all that takes long. */
export interface ExtensionPackage {
  add(piece: Uint8Array): void
  verify(): Promise<ResultOf<'verify'>>
  unpack(): Promise<ResultOf<'unpack'>>
  /** Into an empty folder. */
  write(folder: string): Promise<void>
  /** Ends the thread; call it in any case. */
  discard(): void
}

export function openPackage(): ExtensionPackage {
  const worker = new Worker(builtFile('extensionsWorker.js'), { workerData: language })
  worker.unref()
  // Whoever waits for an answer hears of it too.
  worker.on('error', swallow)
  const post = (message: ToPackageWorker) => worker.postMessage(message)

  async function run<Name extends keyof PackageTasks>(
    task: Name,
    ...args: string[]
  ): Promise<ResultOf<Name>> {
    post({ task, args })
    const [answer] = (await once(worker, 'message')) as [FromPackageWorker]
    if ('error' in answer) throw new Error(answer.error)
    return answer.result as ResultOf<Name>
  }

  return {
    add: post,
    verify: () => run('verify'),
    unpack: () => run('unpack'),
    write: folder => run('write', folder),
    discard: () => void worker.terminate(),
  }
}
