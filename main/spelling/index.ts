import { Worker } from 'node:worker_threads'
import { handle } from '../../platform/router.ts'
import { addOwnWord, readOwnWords } from '../../platform/services/ownWords.ts'
import { builtFile, language, userDataPath } from '../util/program.ts'
import type { FromSpellingWorker, ToSpellingWorker } from './worker.ts'

/** The only dictionary is an English one. */
const hasDictionary = () => language.startsWith('en')

/** Words come from web pages. */
const isWord = (text: string) => /^[\p{L}\p{M}'’]{1,60}$/u.test(text)

let worker: Promise<Worker> | undefined
/** Whoever waits for an answer, in the order of the questions. */
const waiting: ((answer: FromSpellingWorker) => void)[] = []

async function start(): Promise<Worker> {
  const started = new Worker(builtFile('spellingWorker.js'), { workerData: await readOwnWords(userDataPath) })
  started.unref()
  started.on('message', (answer: FromSpellingWorker) => waiting.shift()?.(answer))
  started.on('error', error => console.error('The spelling check broke down:', error))
  started.on('exit', () => {
    worker = undefined
    for (const settle of waiting.splice(0)) settle(null)
  })
  return started
}

/** Checks the words that the user asks about. The dictionary loads when they begin to write, or else for the first one. */
export function initialize(): void {
  const load = () => {
    worker ??= start()
    return worker
  }
  const tell = async (message: ToSpellingWorker) => (await load()).postMessage(message)

  handle('writingBegan', async () => {
    if (hasDictionary()) await load()
  })

  handle('findSpellings', word => {
    if (!hasDictionary() || !isWord(word)) return null
    return new Promise(resolve => {
      waiting.push(resolve)
      tell({ check: word })
    })
  })
  handle('addWordToSpellCheckerDictionary', async word => {
    if (isWord(word)) await Promise.all([addOwnWord(userDataPath, word), tell({ learn: word })])
  })
}
