import { swallow } from '../debug.ts'
import type { Session } from '../protocol/session.ts'

/** A script that a feature has run at the start of every document, in all frames of a partition's pages. */
export interface ScriptWorld {
  readonly partition: string
  /** Scripts of one name share a world that the page can't see; without one they run among the page's own. */
  readonly name?: string
  /** It also runs in the browser's own pages and in local files, and must look where it is. */
  readonly source: string
}

export interface ScriptWorlds {
  /** Holds from the next document on, also in pages that are open. Gives what takes the script out again. */
  add(world: ScriptWorld): () => void
  /** For each of a page's processes. The first document of a window that a page opened may be there already. */
  serve(session: Session, partition: string, mayHaveDocument: boolean): void
}

export function keepScriptWorlds(): ScriptWorlds {
  const worlds = new Set<ScriptWorld>()
  const served = new Map<Session, { partition: string; installed: Map<ScriptWorld, Promise<string>> }>()

  function install(session: Session, world: ScriptWorld, runImmediately = false): void {
    const { partition, installed } = served.get(session)!
    if (partition !== world.partition) return
    const script = { source: world.source, worldName: world.name, runImmediately }
    const identifier = session
      .send('Page.addScriptToEvaluateOnNewDocument', script, Number.POSITIVE_INFINITY)
      .then(answer => answer.identifier)
    identifier.catch(swallow)
    installed.set(world, identifier)
  }

  function remove(world: ScriptWorld): void {
    worlds.delete(world)
    for (const [session, { installed }] of served) {
      installed
        .get(world)
        ?.then(identifier => session.send('Page.removeScriptToEvaluateOnNewDocument', { identifier }))
        .catch(swallow)
      installed.delete(world)
    }
  }

  return {
    add(world) {
      worlds.add(world)
      for (const session of served.keys()) install(session, world)
      return () => remove(world)
    },
    serve(session, partition, mayHaveDocument) {
      served.set(session, { partition, installed: new Map() })
      session.onEnd(() => served.delete(session))
      for (const world of worlds) install(session, world, mayHaveDocument)
    },
  }
}
