import { parentPort, workerData } from 'node:worker_threads'
import dictionary from 'dictionary-en'
import nspell from 'nspell'
import { rankSuggestions } from './rankSuggestions.ts'

/** A word to check, or one to learn. */
export type ToSpellingWorker = { check: string } | { learn: string }
/** Answers a check: the words that may have been meant, the likeliest first; nothing for a correct word. */
export type FromSpellingWorker = string[] | null

const port = parentPort!
const speller = nspell(dictionary)
for (const word of workerData as string[]) speller.add(word)

port.on('message', (message: ToSpellingWorker) => {
  if ('learn' in message) {
    speller.add(message.learn)
    return
  }
  const { check: word } = message
  const answer = speller.correct(word) ? null : rankSuggestions(word, speller.suggest(word))
  port.postMessage(answer satisfies FromSpellingWorker)
})
