import { open } from 'node:fs/promises'
import type { BotEvent } from '../../messages/pageBot.ts'
import { parseJSON } from '../util/json.ts'
import { readEvent } from './answers.ts'
import { inBotDir } from './folder.ts'

const FIRST_READ = 64 * 1024
const MAX_READ = 4 * 1024 * 1024
const EVENTS = 20

export const withoutTime = (line: string): string =>
  line.replace(/^\d{4}-\d{2}-\d{2} \d{2}:\d{2}:\d{2}\s*/, '')

async function readEnd(file: string, length: number): Promise<{ text: string; isWhole: boolean }> {
  const handle = await open(file)
  try {
    const { size } = await handle.stat()
    const start = Math.max(0, size - length)
    const { buffer, bytesRead } = await handle.read({ buffer: Buffer.alloc(size - start), position: start })
    return { text: buffer.toString('utf8', 0, bytesRead), isWhole: start === 0 }
  } finally {
    await handle.close()
  }
}

/** The last lines of a log, the newest last. Only its end is read, as it can be hundreds of megabytes long. */
export async function lastLines(file: string, count: number): Promise<string[]> {
  for (let length = FIRST_READ; ; length *= 4) {
    const end = await readEnd(file, length).catch(() => ({ text: '', isWhole: true }))
    const lines = end.text.trim().split(/\r?\n/)
    // The first of them began before what was read.
    if (!end.isWhole) lines.shift()
    if (end.isWhole || lines.length >= count || length >= MAX_READ) return lines.slice(-count)
  }
}

/** The newest first. The last line can still be in the making. */
export async function recentEvents(): Promise<BotEvent[]> {
  const lines = await lastLines(inBotDir('logs/conversations.jsonl'), EVENTS)
  return lines.reverse().flatMap(line => readEvent(parseJSON(line)) ?? [])
}
