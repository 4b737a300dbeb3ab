import type { Line } from '../../../platform/extensions/line.ts'
import { type MessageOutcome, NO_RECEIVER } from '../../../platform/extensions/shared/wire.ts'
import { asRecord } from '../../util/json.ts'
import { contentPlacesOf, placeOfContent } from '../contentScripts.ts'
import { CrxError, type Extension, perExtension } from '../extension.ts'
import { frameIdOf, surfaceOf } from '../surfaces.ts'
import type { Caller, Methods } from './caller.ts'
import { documentIdOf, frameNumber, judgedAddress } from './frames.ts'
import { tabInfo, tabOrThrow, tabs } from './tabList.ts'

/** Messages and ports between an extension's content scripts and the rest of it. */

interface Port {
  opener: Line
  receivers: Set<Line>
  /** What the opener posts waits for the other end. */
  opened: Promise<unknown>
  /** Each stops waiting for the end of a line. */
  undo: (() => void)[]
}

const portsOf = perExtension(() => new Map<string, Port>())

function senderOf({ ext, line, tab: own }: Caller) {
  const place = placeOfContent(line)
  if (!place) {
    const isInTab = own && { tab: tabInfo(ext, own), frameId: frameNumber(own.page, frameIdOf(line) ?? '') }
    return { id: ext.id, url: line.url, origin: ext.url.slice(0, -1), ...isInTab }
  }
  const { page, document } = place
  const tab = tabs.get(page.id)
  return {
    id: ext.id,
    url: document.url,
    origin: new URL(judgedAddress(page, document)).origin,
    frameId: frameNumber(page, document.frameId),
    documentId: documentIdOf(document),
    documentLifecycle: 'active',
    // Its script in the top frame could read the address anyway.
    tab: tab && {
      ...tabInfo(ext, tab),
      ...(document.isMainFrame && { url: document.url, title: tab.title }),
    },
  }
}

async function ownLines({ ext, line: own }: Caller, event: string): Promise<Line[]> {
  await ext.wake()
  return [...ext.lines].filter(line => line !== own && line.listening.has(event))
}

function linesInTab({ ext, line: own }: Caller, tabId: unknown, options: unknown): Line[] {
  const { frameId, documentId } = asRecord(options)
  const { page } = tabOrThrow(tabId)
  const content = contentPlacesOf(ext)
    .filter(place => place.page === page)
    .filter(({ document }) => frameId == null || frameNumber(page, document.frameId) === frameId)
    .filter(({ document }) => documentId == null || documentIdOf(document) === documentId)
  const pages = [...ext.lines].filter(line => line !== own && surfaceOf(line)?.page === page)
  return [...content.map(({ world }) => world.line), ...pages]
}

/** The first answer counts. */
function sendTo(lines: Line[], message: unknown, sender: unknown): Promise<unknown> {
  return new Promise((resolve, reject) => {
    const outcomes = lines.map(async line => {
      const outcome = (await line.ask('runtime.onMessage', message, sender)) as MessageOutcome
      const { isSilent, error, answer } = asRecord(outcome)
      if (error !== undefined) reject(new CrxError(String(error)))
      else if (outcome && !isSilent) resolve(answer)
      return outcome
    })
    Promise.all(outcomes).then(all =>
      all.some(Boolean) ? resolve(undefined) : reject(new CrxError(NO_RECEIVER)),
    )
  })
}

function leavePort(ext: Extension, id: string, line: Line, error?: string): void {
  const port = portsOf(ext).get(id)
  if (!port || (line !== port.opener && (!port.receivers.delete(line) || port.receivers.size > 0))) return
  portsOf(ext).delete(id)
  for (const undo of port.undo) undo()
  for (const other of line === port.opener ? port.receivers : [port.opener])
    other.tell('port.ended', id, error)
}

function openPort(caller: Caller, portId: unknown, name: unknown, target: unknown): void {
  const { ext, line: opener } = caller
  const id = String(portId)
  if (portsOf(ext).has(id)) return
  const sender = senderOf(caller)

  async function connect(): Promise<void> {
    const { tabId } = asRecord(target)
    const inTab = () => (tabs.has(Number(tabId)) ? linesInTab(caller, tabId, target) : [])
    const isToOwn = opener.kind === 'content' || (opener.kind === 'framed' && tabId == null)
    const lines = isToOwn ? await ownLines(caller, 'runtime.onConnect') : inTab()
    if (lines.length === 0) {
      portsOf(ext).delete(id)
      return opener.tell('port.ended', id, NO_RECEIVER)
    }
    for (const line of lines) {
      port.receivers.add(line)
      port.undo.push(line.onEnd(() => leavePort(ext, id, line)))
      line
        .ask('runtime.onConnect', id, name, sender)
        .then(isTaken => isTaken || leavePort(ext, id, line, NO_RECEIVER))
    }
  }

  const port: Port = { opener, receivers: new Set(), opened: Promise.resolve().then(connect), undo: [] }
  port.undo.push(opener.onEnd(() => port.opened.then(() => leavePort(ext, id, opener))))
  portsOf(ext).set(id, port)
}

/** For content scripts and the extension's own pages alike. */
export const portMethods: Methods = {
  'port.open': openPort,
  async 'port.post'({ ext, line }, id, message) {
    const port = portsOf(ext).get(String(id))
    if (!port) return
    await port.opened
    const others = line === port.opener ? port.receivers : port.receivers.has(line) ? [port.opener] : []
    for (const other of others) other.tell('port.message', id, message)
  },
  async 'port.end'({ ext, line }, id) {
    await portsOf(ext).get(String(id))?.opened
    leavePort(ext, String(id), line)
  },
}

export const sendToTab: Methods[string] = (caller, tabId, message, options) =>
  sendTo(linesInTab(caller, tabId, options), message, senderOf(caller))

export const sendFromContent: Methods[string] = async (caller, message, receiverId) => {
  if (receiverId != null && receiverId !== caller.ext.id) throw new CrxError(NO_RECEIVER)
  const sender = senderOf(caller)
  return sendTo(await ownLines(caller, 'runtime.onMessage'), message, sender)
}
