import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { Script } from 'node:vm'
import type { Protocol } from 'devtools-protocol'
import { swallow } from '../debug.ts'
import type { FrameDocument } from '../pages/frames.ts'
import type { ScriptWorld } from '../pages/worlds.ts'
import type { Session } from '../protocol/session.ts'
import { Line, type LineHost, parseMessages } from './line.ts'
import { BINDING, RECEIVER, type RunAt, type ScriptRule, type WorldStart } from './shared/wire.ts'

export type ContentScript = WorldStart['scripts'][number] & { isInPageWorld: boolean }

/** An extension's world in one document. Nothing that is sent to it can land in the frame's next document. */
export interface DocumentWorld {
  readonly line: Line
  reach(stage: RunAt): Promise<void>
  /** Gives the code's value, and fails with what it throws. */
  run(code: string, isInPageWorld?: boolean): Promise<unknown>
  /** `isUsers` for a style of the user's, and not of the page's author. */
  addStyle(css: string, isUsers: boolean): Promise<void>
  removeStyle(css: string): Promise<void>
}

export interface ContentWorlds {
  /** What has to run at the start of every document for these scripts. */
  scriptsFor(start: Omit<WorldStart, 'scripts'>, scripts: ContentScript[]): Omit<ScriptWorld, 'partition'>[]
  /** What has to run first in the extension's pages inside sites. */
  scriptForFramed(start: Omit<WorldStart, 'scripts'>): string
  /** Lays the line. A document from before the extension's load gets the world now, without any of its scripts. */
  open(document: FrameDocument, start: Omit<WorldStart, 'scripts'>): DocumentWorld
}

/** A script may wait for the user. */
const SCRIPT_LIMIT = 600_000

const worldName = (id: string) => `extension-${id}`

/** The page's policy may forbid `eval`, so the code stands in a function. Only a whole script can't break out of it. */
function asFunction(code: string): string {
  new Script(code)
  return `function(){${code.replace(/^\/\/# sourceURL=.*/gm, '')}\n}`
}

async function callOn(session: Session, objectId: string | undefined, source: string, ...args: unknown[]) {
  const { result, exceptionDetails } = await session.send(
    'Runtime.callFunctionOn',
    {
      objectId,
      functionDeclaration: source,
      arguments: args.map(value => ({ value })),
      awaitPromise: true,
      returnByValue: true,
    },
    SCRIPT_LIMIT,
  )
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
  return result.value as unknown
}

export function keepContentWorlds(scriptFolder: string, host: LineHost): ContentWorlds {
  const read = (name: string) => readFileSync(join(scriptFolder, name), 'utf8')
  const [worldScript, pageWorldScript] = [read('worldExtension.js'), read('pageWorldExtension.js')]
  const startWith = (script: string, start: WorldStart) => `(start=>{${script}})(${JSON.stringify(start)})`
  const sourceOf = (start: WorldStart) => startWith(worldScript, start)
  const lines = new WeakMap<Session, Map<number, Line>>()

  function linesOf(session: Session): Map<number, Line> {
    const known = lines.get(session)
    if (known) return known
    const byContext = new Map<number, Line>()
    lines.set(session, byContext)
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name !== BINDING) return
      for (const message of parseMessages(payload)) byContext.get(executionContextId)?.receive(message)
    })
    return byContext
  }

  /**
   * A context's number may mean another context by the time that a call arrives, even one of the browser's own pages.
   * An object's id never does, so all that comes from the extension is a call on its world's receiver.
   */
  async function connect(
    { session, frameId }: FrameDocument,
    line: Line,
    start: Omit<WorldStart, 'scripts'>,
  ) {
    const { executionContextId: contextId } = await session.send('Page.createIsolatedWorld', {
      frameId,
      worldName: worldName(start.id),
    })
    async function findReceiver(before = ''): Promise<Protocol.Runtime.RemoteObject> {
      if (!line.isOpen) throw new Error('The frame was removed.')
      const expression = `${before};globalThis.${RECEIVER}`
      return (await session.send('Runtime.evaluate', { expression, contextId })).result
    }
    const objectId =
      (await findReceiver()).objectId ?? (await findReceiver(sourceOf({ ...start, scripts: [] }))).objectId
    // The news of another document comes before any answer from it.
    if (!line.isOpen || !objectId) throw new Error('The frame was removed.')
    const byContext = linesOf(session)
    byContext.set(contextId, line)
    line.onEnd(() => byContext.get(contextId) === line && byContext.delete(contextId))
    session.tell('Runtime.addBinding', { name: BINDING, executionContextId: contextId })
    callOn(session, objectId, 'function(){this.connect()}').catch(swallow)
    return objectId
  }

  return {
    scriptsFor(start, scripts) {
      const isolated = scripts.map(({ isInPageWorld, js, ...rest }) => ({
        ...rest,
        js: isInPageWorld ? '' : js,
      }))
      const inPage = scripts
        .filter(({ isInPageWorld, js }) => isInPageWorld && js)
        .map(({ js, css: _, ...rule }) => `[${JSON.stringify(rule satisfies ScriptRule)},${asFunction(js)}]`)
      return [
        ...(scripts.length > 0
          ? [{ name: worldName(start.id), source: sourceOf({ ...start, scripts: isolated }) }]
          : []),
        ...(inPage.length > 0 ? [{ source: `(scripts=>{${pageWorldScript}})([${inPage.join()}])` }] : []),
      ]
    },

    scriptForFramed: start => startWith(read('framedExtension.js'), { ...start, scripts: [] }),

    open(document, start) {
      const { session, url } = document
      const use = async (name: string, ...args: unknown[]) =>
        callOn(session, await receiver, `function(...args){return this.${name}(...args)}`, ...args)
      const line = new Line({ extensionId: start.id, kind: 'content', url }, host, messages =>
        use('receive', messages),
      )
      const receiver = connect(document, line, start)
      receiver.catch(() => line.end())

      async function runInPageWorld(code: string): Promise<unknown> {
        const { result } = await session.send('Runtime.callFunctionOn', {
          objectId: await receiver,
          functionDeclaration: 'function(){return this.document}',
        })
        const { node } = await session.send('DOM.describeNode', { objectId: result.objectId })
        const { object } = await session.send('DOM.resolveNode', { backendNodeId: node.backendNodeId })
        if (!line.isOpen) throw new Error('The frame was removed.')
        return callOn(session, object.objectId, 'code => (0, eval)(code)', code)
      }

      return {
        line,
        reach: async stage => void (await use('reach', stage)),
        run: (code, isInPageWorld) => (isInPageWorld ? runInPageWorld(code) : use('run', code)),
        addStyle: async (css, isUsers) => void (await use('addStyle', css, isUsers)),
        removeStyle: async css => void (await use('removeStyle', css)),
      }
    },
  }
}
