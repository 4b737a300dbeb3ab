import { readFile, stat } from 'node:fs/promises'
import { deserialize, serialize } from 'node:v8'
import { crc32 } from 'node:zlib'
import writeFileAtomic from 'write-file-atomic'
import type { FilterStore } from '../../ext/blocklistEngine/store.ts'
import { swallow } from '../../platform/debug.ts'

const SEAL_LENGTH = 4

/** Differs as soon as one of the files is written, comes or goes. */
async function stateOf(files: readonly (string | URL)[]): Promise<string> {
  const found = await Promise.all(files.map(file => stat(file).catch(() => undefined)))
  return JSON.stringify(found.map(each => each && [each.size, each.mtimeMs, each.ctimeMs]))
}

function sealOf(state: string, packed: Buffer): Buffer {
  const seal = Buffer.alloc(SEAL_LENGTH)
  seal.writeUInt32LE(crc32(packed, crc32(state)))
  return seal
}

async function readKept(file: string, state: string): Promise<FilterStore | undefined> {
  const kept = await readFile(file)
  const packed = kept.subarray(SEAL_LENGTH)
  return sealOf(state, packed).equals(kept.subarray(0, SEAL_LENGTH)) ? deserialize(packed) : undefined
}

/**
 * Packing the lists takes a core from the starting engine, so the result is kept in `file`. It is used again while
 * it is whole and none of the `sources` has changed.
 */
export async function keptOrPacked(
  file: string,
  sources: readonly (string | URL)[],
  pack: () => Promise<FilterStore>,
): Promise<FilterStore> {
  const state = await stateOf(sources)
  const kept = await readKept(file, state).catch(swallow)
  if (kept) return kept
  const store = await pack()
  const packed = serialize(store)
  await writeFileAtomic(file, Buffer.concat([sealOf(state, packed), packed])).catch(swallow)
  return store
}
