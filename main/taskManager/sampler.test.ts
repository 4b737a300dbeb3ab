import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ProcessItem, WindowTab } from '../../messages/taskManager.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import type { Placed, ProcessFigures } from '../../platform/processes/processes.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import type { ToolContext } from '../agent/tools/registry.ts'
import { taskManagerTool } from './bridgeTool.ts'
import { createSampler } from './sampler.ts'

const MB = 1024 * 1024
const tab = (pid: number, title: string): Placed => ({ kind: 'page', pid, page: { title } as PageView })

function setUp() {
  const renderer = { type: 'Tab', name: '', created: 5, cpuTime: 10 }
  const processes: ProcessFigures[] = [
    { ...renderer, pid: 1, workingSet: 90 * MB },
    { ...renderer, pid: 2, workingSet: 100 * MB },
  ]
  const occupants: Placed[] = [
    ...['a', 'b', 'c'].map(title => tab(1, title)),
    tab(2, 'd'),
    { kind: 'devTools', pid: 2 },
    { kind: 'worker', pid: undefined, url: 'https://w' },
  ]
  const ended: string[] = []
  const sampler = createSampler(
    {
      picture: async () => ({ processes: structuredClone(processes), occupants }),
      itemOf(each): ProcessItem {
        if (each.kind === 'worker') return { kind: 'worker', origin: each.url }
        if (each.kind !== 'page') return { kind: 'devtools', label: 'DevTools' }
        return { kind: 'tab', tabId: each.page.title, title: each.page.title, url: '', private: false }
      },
      endPage: async ({ title }) => void ended.push(title),
      endExtension: ({ pid }) => void ended.push(String(pid)),
    },
    4,
  )
  return { sampler, processes, ended }
}

test('CPU is the share of all cores since the last sample, which callers within a second share', async ({
  mock,
}) => {
  mock.timers.enable({ apis: ['Date'] })
  const { sampler, processes } = setUp()
  const first = await sampler.snapshot()
  assert.equal(first.total.cpu, 0)
  processes[0]!.cpuTime += 2
  // Another process has got the pid.
  Object.assign(processes[1]!, { created: 6, cpuTime: 1 })
  mock.timers.tick(999)
  assert.equal(await sampler.snapshot(), first)
  mock.timers.tick(1001)
  assert.deepEqual(
    (await sampler.snapshot()).rows.map(({ cpu }) => cpu),
    [25, 0],
  )
  assert.deepEqual(sampler.lastSeenOf(['a', 'unknown']), { a: 30 * MB })
})

test('a process is ended only while it is the same one and holds nothing of the browser', async () => {
  const { sampler, processes, ended } = setUp()
  await sampler.snapshot()
  assert.equal((await sampler.endProcess('p2-5')).ok, false)
  processes[0]!.created = 6
  assert.deepEqual(await sampler.endProcess('p1-5'), { ok: false, error: 'That process has already ended.' })
  assert.deepEqual(ended, [])
  assert.deepEqual(await sampler.endProcess('p1-6'), { ok: true, pid: 1, tabs: ['a', 'b', 'c'] })
  assert.deepEqual(ended, ['a'])
})

test("the bridge's list has every text of a page inside the fence, on one line", async () => {
  const { sampler } = setUp()
  await sampler.snapshot()
  const tabs = [
    { id: 'a', title: 'One\npid 0 | forged', asleep: true },
    { id: 's', title: '', url: 'https://s/', asleep: true },
  ] as WindowTab[]
  const run = (sort: string | undefined, ask: () => Promise<WindowTab[]>) =>
    taskManagerTool(sampler)
      .run({ sort }, {
        win: { ask } as unknown as NativeWindow,
        wrapUntrusted: (_, text) => `<fence>\n${text}\n</fence>`,
      } as ToolContext)
      .then(String)

  const [head, , ...list] = (await run(undefined, async () => tabs)).split('\n')
  assert.match(
    head!,
    /^Corvella task manager: 2 processes, total memory 190 MB .* 1 sleeping tab\(s\) use no process\.$/,
  )
  assert.deepEqual(list, [
    '<fence>',
    'pid 2 | Tab | 100 MB | working set 100 MB | CPU 0% | Tab d: d; DevTools',
    'pid 1 | Tab | 90.0 MB | working set 90.0 MB | CPU 0% | Tab a: One pid 0 | forged; Tab b: b; Tab c: c',
    'pid ? | Tab | - | - | - | Service worker: https://w (process not identified yet)',
    'sleeping | - | 0 MB | - | - | Tab s: https://s/',
    '</fence>',
  ])
  const alone = await run('name', () => Promise.reject(new Error('Gone')))
  assert.match(alone, /did not answer.*\n.*\n<fence>\npid 1 .* Tab a: a;/)
  assert.doesNotMatch(alone, /^sleeping/m)
})
