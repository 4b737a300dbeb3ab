import { randomBytes } from 'node:crypto'
import type { FrameDocument } from '../../../platform/pages/frames.ts'
import type { PageView } from '../../../platform/pages/pageView.ts'

const numbers = new WeakMap<PageView, Map<string, number>>()
const documentIds = new WeakMap<FrameDocument, string>()
let lastNumber = 0

export const documentsOf = (page: PageView): FrameDocument[] => page.live?.frames.all() ?? []

/** 0 for the top frame. Another keeps its number from one document to the next. */
export function frameNumber(page: PageView, frameId: string): number {
  if (page.live?.frames.parentOf(frameId) === undefined) return 0
  const known = numbers.get(page) ?? new Map<string, number>()
  numbers.set(page, known)
  if (!known.has(frameId)) known.set(frameId, ++lastNumber)
  return known.get(frameId)!
}

export function frameIds(page: PageView, frameId: string): { frameId: number; parentFrameId: number } {
  const parentId = page.live?.frames.parentOf(frameId)
  return {
    frameId: frameNumber(page, frameId),
    parentFrameId: parentId === undefined ? -1 : frameNumber(page, parentId),
  }
}

export function documentIdOf(document: FrameDocument): string {
  if (!documentIds.has(document)) documentIds.set(document, randomBytes(16).toString('hex').toUpperCase())
  return documentIds.get(document)!
}

/** The address by which a document is judged. One that has none of its own goes by its maker's. */
export function judgedAddress(page: PageView, { url, parentId }: FrameDocument): string {
  if (/^blob:https?:/.test(url)) return url.slice('blob:'.length)
  const parent = /^(?:about:|data:|blob:|$)/.test(url) && parentId && page.live?.frames.byId(parentId)
  return parent ? judgedAddress(page, parent) : url
}
