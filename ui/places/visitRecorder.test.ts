import assert from 'node:assert/strict'
import { beforeEach, mock, test } from 'node:test'
import type { PlacesRequest } from '../../messages/places/places.ts'
import type { TabRecord } from '../../messages/tabState.ts'
import { fakeWindow } from '../../test/support/fakeWindow.ts'

type Heard = (tabId: string, ...args: unknown[]) => void
const listeners = new Map<string, Heard>()
const listen = (name: string, fn: unknown) => void listeners.set(name, fn as Heard)

fakeWindow()
let forgetVisits = (_of: { url?: string }) => {}
corvellaWindow.endpoint.on = (_name, listener) => {
  forgetVisits = listener as typeof forgetVisits
  return () => {}
}
const { tasks, tabState } = await import('../tabState/tabState.ts')
const { places } = await import('./places.ts')
const { visitRecorder } = await import('./visitRecorder.ts')

visitRecorder.initialize({ bindIPC: listen, bindEvent: listen })

const requests: PlacesRequest<'updatePlace'>[] = []
places.sendMessage = request => void requests.push(request as PlacesRequest<'updatePlace'>)

beforeEach(() => {
  mock.timers.reset()
  mock.timers.enable({ apis: ['setTimeout'] })
  requests.length = 0
  tabState.initialize('1')
})

function openTab(tab: Partial<TabRecord>): string {
  const task = tasks.add()
  return tasks.get(task)!.tabs.add(tab)
}

const urlOf = (tabId: string) => tasks.getTaskContainingTab(tabId)?.tabs.get(tabId)?.url ?? ''

const report = (tabId: string, extractedText: unknown = 'text', url = urlOf(tabId)) =>
  listeners.get('pageData')!(tabId, { extractedText }, 1, url)

/** What stands in the history after the delay. */
async function recorded() {
  mock.timers.tick(500)
  await new Promise(setImmediate)
  return requests.map(({ pageData }) => pageData)
}

test('records the address that a page has in the history, and only pages to be remembered', async () => {
  const long = (length: number) => 'https://a.example/'.padEnd(length, 'x')
  const cases: [tab: Partial<TabRecord>, url: string | undefined][] = [
    [{ url: 'https://a.example/#:~:text=word' }, 'https://a.example/'],
    [{ url: 'https://a.example/', private: true }, undefined],
    [{ url: 'data:text/html,hello' }, undefined],
    [{ url: long(5000) }, long(5000)],
    [{ url: long(5001) }, undefined],
    [{ url: 'zuli://app/pages/settings/index.html' }, 'zuli://settings'],
    [
      { url: 'zuli://app/pages/pdfViewer/index.html?url=https%3A%2F%2Fa.example%2Fb.pdf' },
      'https://a.example/b.pdf',
    ],
    [{ url: 'zuli://app/pages/error/index.html?ec=-106&url=https%3A%2F%2Fa.example%2F' }, undefined],
    [{ url: 'zuli://app/pages/newtab/index.html' }, undefined],
    [{ url: 'zuli://newtab' }, undefined],
    [{ url: '' }, undefined],
  ]
  for (const [tab, url] of cases) {
    requests.length = 0
    report(openTab(tab))
    assert.deepEqual(
      (await recorded()).map(page => page.url),
      url ? [url] : [],
      tab.url?.slice(0, 80),
    )
  }
})

test('a visit carries title, colour and text, a results page no text', async () => {
  const backgroundColor = { color: 'rgb(1,2,3)', textColor: 'white', isLowContrast: false } as const
  report(openTab({ url: 'https://a.example/', title: 'A', backgroundColor }), 'words')
  report(openTab({ url: 'https://duckduckgo.com/?q=words' }), 'words')
  const [page, results] = await recorded()
  assert.deepEqual(page, {
    url: 'https://a.example/',
    title: 'A',
    color: backgroundColor,
    extractedText: 'words',
  })
  assert.equal(results!.extractedText, '')
  assert.deepEqual(requests[0]!.flags, { isNewVisit: true })
})

test('a title that a page gets with its data replaces that of its visit, and not one that it is about to leave', async () => {
  const tabId = openTab({ url: 'https://a.example/issue', title: 'app' })
  const titled = (title: string) => {
    tasks.getTaskContainingTab(tabId)!.tabs.update(tabId, { title })
    listeners.get('page-title-updated')!(tabId, title, true)
  }
  report(tabId)
  await recorded()
  titled('An issue')
  mock.timers.tick(1000)
  await new Promise(setImmediate)
  const [, late] = requests
  assert.deepEqual(late!.pageData, { url: 'https://a.example/issue', title: 'An issue' })
  assert.deepEqual(late!.flags, { isLateTitle: true })
  titled('Next')
  listeners.get('did-navigate-in-page')!(tabId, 'https://a.example/next', true)
  mock.timers.tick(600)
  report(tabId, 'text', 'https://a.example/next')
  await recorded()
  assert.deepEqual(
    requests.slice(2).map(({ pageData }) => pageData.url),
    ['https://a.example/next'],
  )
})

test('a page that is left at once is not recorded, and neither is its text under the next address', async () => {
  const tabId = openTab({ url: 'https://a.example/' })
  report(tabId)
  listeners.get('did-navigate')!(tabId, 'https://b.example/')
  tasks.getTaskContainingTab(tabId)!.tabs.update(tabId, { url: 'https://b.example/' })
  report(tabId, 'last words', 'https://a.example/')
  assert.deepEqual(await recorded(), [])
})

test('a page is recorded once, and where it is: not where the user or the page itself is about to go', async () => {
  const tabId = openTab({ url: 'https://a.example/' })
  listeners.get('did-navigate')!(tabId, 'https://a.example/')
  tasks.getTaskContainingTab(tabId)!.tabs.update(tabId, { url: 'https://typed.example/' })
  report(tabId, 'first', 'https://a.example/')
  assert.deepEqual(
    (await recorded()).map(({ url }) => url),
    ['https://a.example/'],
  )

  requests.length = 0
  report(tabId, 'old', 'https://a.example/')
  listeners.get('did-navigate-in-page')!(tabId, 'https://a.example/next', true)
  assert.deepEqual(await recorded(), [])
  report(tabId, 'new', 'https://a.example/next')
  await recorded()
  assert.deepEqual(
    (await recorded()).map(({ url, extractedText }) => [url, extractedText]),
    [['https://a.example/next', 'new']],
  )
})

test('an app that changes its address without a report is recorded wherever it stays', async () => {
  const tabId = openTab({ url: 'https://a.example/signin' })
  report(tabId)
  await recorded()
  const goesOn = async (path: string, time: number) => {
    listeners.get('did-navigate-in-page')!(tabId, `https://a.example/${path}`, true)
    mock.timers.tick(time)
    await new Promise(setImmediate)
  }
  await goesOn('board', 5000)
  await goesOn('board?find=a', 200)
  await goesOn('board?find=ab', 5000)
  await goesOn('board#card', 5000)
  assert.deepEqual(
    requests.map(({ pageData }) => pageData.url.slice('https://a.example/'.length)),
    ['signin', 'board', 'board?find=ab', 'board#card'],
  )
})

test('what the user clears while its page is open does not come back, whichever window it is in', async () => {
  const tabId = openTab({ url: 'https://a.example/signin' })
  report(tabId)
  await recorded()
  for (const event of ['did-navigate-in-page', 'did-navigate']) {
    const url = `https://a.example/${event}`
    for (const cleared of [undefined, url, 'https://a.example/other']) {
      requests.length = 0
      listeners.get(event)!(tabId, url, true)
      forgetVisits({ url: cleared })
      if (event === 'did-navigate') report(tabId, 'text', url)
      mock.timers.tick(5000)
      await new Promise(setImmediate)
      assert.equal(requests.length, cleared?.endsWith('other') ? 1 : 0, `${event} ${cleared}`)
    }
  }
})

test('a closed tab and a report without a text record nothing', async () => {
  const tabId = openTab({ url: 'https://a.example/' })
  report(tabId, { not: 'a text' })
  report(tabId)
  tasks.getTaskContainingTab(tabId)!.tabs.destroy(tabId)
  report('unknown')
  assert.deepEqual(await recorded(), [])
})
