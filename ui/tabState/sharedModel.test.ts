import assert from 'node:assert/strict'
import { mock, test } from 'node:test'
import { createTabStateRelay, type TabStateWindow } from '../../main/tabState/tabStateRelay.ts'
import type { SharedEvent, TabRecord } from '../../messages/tabState.ts'
import { createSharedModel, type ShownTask } from './sharedModel.ts'
import type { TabList } from './tabList.ts'
import { TaskList } from './taskList.ts'

/** Repeatable random numbers below a limit. */
function createRandom(seed: number): (limit: number) => number {
  let state = seed
  return limit => {
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0
    return Math.floor((state / 2 ** 32) * limit)
  }
}

/** What a message to another process keeps of its data. */
const transfer = <Data>(data: Data): Data => JSON.parse(JSON.stringify(data))

/** Several windows, and a relay that every message reaches in order but after any time. */
function createBrowser(random: (limit: number) => number) {
  let clock = 0
  let lastId = 0
  const windows: ReturnType<typeof open>[] = []
  const relay = createTabStateRelay(() => windows.map(window => window.remote))
  const placedIn = new Map<string, Set<string>>()
  const closed = new Set<string>()

  function open(id: string) {
    const tasks = new TaskList({ windowId: id, now: () => ++clock })
    const model = createSharedModel(tasks)
    tasks.journal = model.record
    const toMain: SharedEvent[][] = []
    const fromMain: (() => void)[] = []
    const whenClosed: (() => void)[] = []
    const flush = () => {
      const events = model.takePending()
      if (events.length > 0) toMain.push(transfer(events))
    }
    const remote: TabStateWindow = {
      id,
      send: (_name, change) => {
        const received = transfer(change)
        fromMain.push(() => follow(model.receive(received)))
      },
      ask: () =>
        new Promise((resolve, reject) => {
          if (!window()) reject(new Error('The window is closed'))
          whenClosed.push(reject)
          fromMain.push(() => {
            flush()
            model.getState().then(state => resolve(transfer(state)), reject)
          })
        }),
    }
    return { id, tasks, model, toMain, fromMain, flush, remote, follow }

    function follow(shown: ShownTask | undefined) {
      if (shown === 'closed') {
        // Its last changes are on their way before its wish to close.
        flush()
        for (const events of toMain) relay.change(id, events)
        windows.splice(windows.indexOf(window()), 1)
        relay.windowClosed(id)
        for (const tell of whenClosed) tell()
      }
      if (shown === 'taken') showSomeTask(window())
      if (shown === 'rearranged') selectSomeTab(tasks.getSelected()!.tabs)
    }
    function window() {
      return windows.find(window => window.id === id)!
    }
  }

  type Window = ReturnType<typeof open>
  const pick = <Item>(items: readonly Item[]): Item => items[random(items.length)]!

  function addTab(tabs: TabList, data: Partial<TabRecord> = {}, atEnd = false): string {
    const id = tabs.add({ id: `tab${++lastId}`, ...data }, { atEnd })
    place(id, tabs)
    return id
  }
  function place(tabId: string, tabs: TabList) {
    const taskId = tabs.parentTaskList.find(task => task.tabs === tabs)!.id
    placedIn.set(tabId, (placedIn.get(tabId) ?? new Set()).add(taskId))
  }
  function selectSomeTab(tabs: TabList) {
    if (tabs.count() === 0) addTab(tabs)
    if (tabs.getSelected() === null) tabs.setSelected(pick(tabs.tabs).id)
  }
  function showSomeTask({ tasks }: Window) {
    const id = tasks.findUnused()?.id ?? tasks.add({ id: `task${++lastId}` }, random(tasks.getLength() + 1))
    tasks.setSelected(id)
    selectSomeTab(tasks.get(id)!.tabs)
  }

  /** What a person does in a window, as the interface does it to the model. */
  const actions: ((window: Window, tabs: TabList, tab: TabRecord) => void)[] = [
    (_, tabs) => addTab(tabs, { url: 'https://a.example/' }, random(2) === 0),
    (_, tabs) => tabs.setSelected(addTab(tabs, { pinned: random(3) === 0 })),
    (_, tabs, tab) => tabs.setSelected(tab.id),
    (_, tabs, tab) => tabs.update(tab.id, { url: `https://${++clock}.example/`, title: `Title ${clock}` }),
    (_, tabs, tab) => tabs.moveBy(tab.id, random(2) * 2 - 1),
    (_, tabs, tab) => tabs.setPinned(tab.id, !tab.pinned),
    (_, tabs) => tabs.setPinned(addTab(tabs), true),
    (_, tabs, tab) => {
      if (tabs.count() < 2) return
      closed.add(tab.id)
      tabs.destroy(tab.id)
      selectSomeTab(tabs)
    },
    ({ tasks }, tabs) => {
      const tab = tasks.find(task => task.tabs === tabs)!.tabHistory.pop()
      if (tab) addTab(tabs, tab)
    },
    ({ tasks }, tabs, tab) => {
      const target = pick(tasks.tasks).tabs
      if (target !== tabs && tabs.count() < 2) return
      tabs.splice(tabs.getIndex(tab.id), 1)
      if (target !== tabs) {
        tab.selected = false
        selectSomeTab(tabs)
      }
      target.splice(random(target.count() + 1), 0, tab)
      target.normalizePinned()
      place(tab.id, target)
    },
    ({ tasks }) => tasks.update(pick(tasks.tasks).id, { name: `Task ${++clock}` }),
    ({ tasks }) => tasks.forgetClosedTabs(clock - random(100)),
    ({ tasks }) => {
      const { id, tabs } = pick(tasks.tasks)
      tasks.setSelected(id)
      selectSomeTab(tabs)
    },
    showSomeTask,
    ({ tasks }) => {
      const { id } = pick(tasks.tasks)
      if (id === tasks.getSelected()?.id || random(3) > 0) return
      closed.add(id)
      tasks.destroy(id)
    },
  ]

  return {
    windows,
    async openWindow() {
      const window = open(`${++lastId}`)
      windows.push(window)
      if (windows.length > 1) {
        let state: Awaited<ReturnType<typeof relay.getState>> | 'waiting' = 'waiting'
        relay.getState(window.id).then(answer => {
          state = answer
        })
        // The page is still loading: what arrives for it waits.
        while (state === 'waiting') {
          const others = windows.filter(other => other !== window)
          if (others.length > 0 && random(5) === 0) this.act(others)
          await this.deliver(others)
        }
        // The last other window has closed meanwhile.
        if (!state) return windows.splice(0)
        window.model.adopt(state)
      }
      showSomeTask(window)
    },
    act(from = windows) {
      const window = pick(from)
      const { tabs } = random(3) > 0 ? window.tasks.getSelected()! : pick(window.tasks.tasks)
      if (tabs.count() === 0) selectSomeTab(tabs)
      pick(actions)(window, tabs, pick(tabs.tabs))
    },
    /** Lets one message arrive, or one window send what it has changed. */
    async deliver(from = windows) {
      const window = pick(from)
      if (!window) return
      if (random(3) === 0) window.flush()
      else if (random(2) === 0) window.fromMain.shift()?.()
      else for (const events of window.toMain.splice(0, 1)) relay.change(window.id, events)
      await Promise.resolve()
    },
    isBusy: () =>
      windows.some(({ toMain, fromMain, flush }) => {
        flush()
        return toMain.length + fromMain.length > 0
      }),
    /** Tabs that nobody closed, alone or with a task that they were in. */
    expectedTabs: () =>
      [...placedIn]
        .filter(([id, taskIds]) => !closed.has(id) && ![...taskIds].some(taskId => closed.has(taskId)))
        .map(([id]) => id),
  }
}

async function check(seed: number): Promise<void> {
  const random = createRandom(seed)
  const browser = createBrowser(random)
  await browser.openWindow()
  for (let step = 0; step < 400; step++) {
    // Windows that close each other's task at the same time are all gone.
    if (browser.windows.length === 0) return
    if (browser.windows.length < 3) await browser.openWindow()
    else if (random(3) === 0) browser.act()
    else await browser.deliver()
  }
  while (browser.isBusy()) await browser.deliver()

  const models = browser.windows.map(({ tasks }) =>
    transfer(tasks.getCopyableState().tasks).sort((one, other) => one.id.localeCompare(other.id)),
  )
  for (const model of models) assert.deepEqual(model, models[0])

  for (const { id, tasks } of browser.windows) {
    assert.equal(tasks.getSelected()?.selectedInWindow, id, 'every window shows a task')
    const ids = tasks.tasks.flatMap(task => task.tabs.tabs.map(tab => tab.id))
    assert.equal(new Set(ids).size, ids.length, 'a tab stands in one place')
    assert.deepEqual(
      browser.expectedTabs().filter(tabId => !ids.includes(tabId)),
      [],
      'no tab is lost',
    )
    tasks.forEach(({ tabs }) => {
      assert.equal(tabs.normalizePinned(false), false, 'pinned tabs are in front')
      assert.ok(tabs.get().filter(tab => tab.selected).length <= 1, 'one tab is selected')
    })
  }
}

test('windows that change tabs at the same time end with the same model', async () => {
  const warn = mock.method(console, 'warn', () => {})
  for (let seed = 1; seed <= 150; seed++) {
    await check(seed).catch(error => {
      throw new Error(`With seed ${seed}: ${error.message}`, { cause: error })
    })
  }
  warn.mock.restore()
})
