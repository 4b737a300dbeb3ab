import type { Engine } from '../engine/engine.ts'
import type { PageHost } from '../pages/host.ts'
import type { PageView } from '../pages/pageView.ts'
import type { WebTabs } from './webTabs.ts'

/** What only the program can do with its tabs. */
export interface TabActions {
  /** Gives the new tab's page. */
  open(url: string, inBackground: boolean): Promise<PageView>
  close(page: PageView): void
  activate(page: PageView): Promise<void>
}

/** What the port's clients work with. */
export interface PortContext {
  engine: Engine
  pages: PageHost
  tabs: WebTabs
  actions: TabActions
  /** That of the ordinary tabs: it has the cookies that clients mean. */
  partition: string
}
