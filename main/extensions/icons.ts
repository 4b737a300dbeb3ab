import { readFile } from 'node:fs/promises'
import { swallow } from '../../platform/debug.ts'
import type { Manifest } from '../../platform/extensions/manifest.ts'
import { baseOf } from '../../platform/extensions/shared/wire.ts'
import { fileInside } from '../../platform/files.ts'
import { actionOf, bestIcon } from './manifest.ts'
import { rt } from './runState.ts'

/** An extension may draw a new icon every second. */
const MAX_CACHED = 100

export interface IconOwner {
  id: string
  path: string
  manifest: Manifest
}

export async function imageToDataUrl(image: Uint8Array, size: number): Promise<string> {
  const { default: sharp } = await import('sharp')
  const png = await sharp(image).resize(size, size, { fit: 'fill' }).png().toBuffer()
  return `data:image/png;base64,${png.toString('base64')}`
}

function cached(id: string, name: string, size: number, read: () => Promise<Buffer>): Promise<string | null> {
  const { iconCache } = rt(id)
  const key = `${size} ${name}`
  if (!iconCache.has(key)) {
    if (iconCache.size >= MAX_CACHED) iconCache.clear()
    const icon = read().then(image => imageToDataUrl(image, size))
    iconCache.set(
      key,
      icon.catch(error => swallow(error) ?? null),
    )
  }
  return iconCache.get(key)!
}

/** A square PNG from a file of the extension, named by its path or its address. */
export async function iconFromDir(
  { id, path: folder }: IconOwner,
  path: unknown,
  size: number,
): Promise<string | null> {
  if (typeof path !== 'string') return null
  const inner = path.startsWith(baseOf(id)) ? path.slice(baseOf(id).length) : path
  if (/^[a-z][a-z\d+.-]*:/i.test(inner)) return null
  const file = fileInside(folder, inner.replace(/[?#].*/s, '').replace(/^[/\\]+/, ''))
  return file ? cached(id, file, size, () => readFile(file)) : null
}

export async function iconFromData(
  { id }: IconOwner,
  address: unknown,
  size: number,
): Promise<string | null> {
  if (typeof address !== 'string' || !address.startsWith('data:image/')) return null
  return cached(id, address, size, async () => Buffer.from(await (await fetch(address)).arrayBuffer()))
}

export function manifestIcon(owner: IconOwner, size: number): Promise<string | null> {
  const { manifest } = owner
  return iconFromDir(
    owner,
    bestIcon(manifest.icons, size) ?? bestIcon(actionOf(manifest)?.default_icon, size),
    size,
  )
}
