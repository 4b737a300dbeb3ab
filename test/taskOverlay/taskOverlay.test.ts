import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { after, afterEach, before, beforeEach, test } from 'node:test'
import { removeFolder } from '../../main/util/removeFolder.ts'
import { type Browser, startBrowser } from '../support/browser.ts'
import { profileWithTasks } from '../support/session.ts'

const page = (title: string, more = {}) => ({ title, url: `http://127.0.0.1:9/${title}`, ...more })
const longAgo = { lastActivity: Date.now() - 9 * 24 * 60 * 60 * 1000 }

/** The browser starts with an empty task of its own after the first of these. */
const profile = profileWithTasks([
  { name: 'Reading', tabs: [page('novel'), page('poem'), page('essay')] },
  { name: 'Travel', tabs: [page('hotels'), page('flights')] },
  { name: 'Plans', tabs: [page('calendar', { pinned: true }), page('first'), page('last')] },
  { tabs: [page('lonely')] },
  { name: 'Garden', tabs: [page('roses'), page('trees')] },
  { name: 'Old', tabs: [page('attic', longAgo)] },
])

let browser: Browser

const item = (title: string) => `.task-tab-item[data-title="${title}"]`

/** Every task in sight, with the tabs in sight. */
const shownTasks = () =>
  browser.evaluate<Record<string, string[]>>(`(() => {
    const inSight = (element, selector) =>
      [...element.querySelectorAll(selector)].filter(found => found.checkVisibility())
    return Object.fromEntries(inSight(document, '.task-container').map(task => [
      task.querySelector('.task-name').value,
      inSight(task, '.task-tab-item > .title').map(title => title.textContent),
    ]))
  })()`)

async function open(): Promise<void> {
  await browser.click('#switch-task-button')
  await browser.until(`document.activeElement?.matches('.task-tab-item')`)
  await browser.evaluate(`for (const item of document.querySelectorAll('.task-tab-item')) {
    item.dataset.title = item.querySelector('.title').textContent
  }`)
}

async function close(): Promise<void> {
  browser.press('Escape')
  await browser.until(`!document.querySelector('.task-container')`)
}

before(async () => {
  browser = await startBrowser({ userDataPath: profile })
})

after(async () => {
  await browser?.close()
  removeFolder(profile)
})

beforeEach(open)
afterEach(close)

test('all tasks are in sight, with the tabs of those that were used lately', async () => {
  assert.deepEqual(await shownTasks(), {
    Reading: ['novel', 'poem', 'essay'],
    'Task 2': ['New Tab'],
    Travel: ['hotels', 'flights'],
    Plans: ['calendar', 'first', 'last'],
    'Task 5': ['lonely'],
    Garden: ['roses', 'trees'],
    Old: [],
  })
})

test('picked tabs of several tasks move together, in the order in which they stood', async () => {
  execFileSync('xdotool', ['keydown', 'ctrl'])
  for (const title of ['flights', 'poem', 'essay']) await browser.click(item(title))
  execFileSync('xdotool', ['keyup', 'ctrl'])
  await browser.drag(item('essay'), item('first'))
  await browser.until(
    `document.querySelectorAll('.task-container[data-task="2"] .task-tab-item').length === 6`,
  )
  const { Reading, Travel, Plans } = await shownTasks()
  assert.match(Plans!.join(), /^calendar,.*poem,essay,flights,.*last$/)
  assert.deepEqual([Reading, Travel], [['novel'], ['hotels']])
})

test('a tab dropped on "New Task" gets a task of its own; its old one closes when it was the last', async () => {
  await browser.evaluate(`document.getElementById('add-task').scrollIntoView()`)
  await browser.drag(item('lonely'), '#add-task')
  await browser.until(`!document.querySelector('.task-container[data-task="3"]')`)
  assert.deepEqual((await shownTasks())['Task 3'], ['lonely'])
})

test('a deleted task can be had back by keyboard, and after the overlay was drawn anew', async () => {
  const garden = '.task-container[data-task="4"]'
  await browser.click(`${garden} .task-name`)
  await browser.click(`${garden} .task-delete-button`)
  await browser.until(`document.querySelector('${garden}.deleting')`)
  browser.press('Return')
  await browser.until(`!document.querySelector('${garden}.deleting')`)
  browser.press('Return')
  await browser.until(`document.querySelector('${garden}.deleting')`)
  await browser.drag(item('hotels'), item('novel'))
  await browser.until(`!document.querySelector('.task-container[data-task="1"]')`)
  await browser.click(`${garden} .task-delete-warning a`)
  await browser.click(`${garden} .task-delete-button`)
  browser.press('shift+ctrl+t')
  await browser.until(`!document.querySelector('${garden}.deleting')`)
  await close()
  await open()
  assert.deepEqual((await shownTasks()).Garden, ['roses', 'trees'])
})

test('going through a name with the keyboard names no task: its number follows its place', async () => {
  const unnamed = '.task-container.selected .task-name'
  await browser.click(unnamed)
  browser.press('shift', 'Right', 'Tab')
  assert.equal(await browser.evaluate(`document.querySelector('${unnamed}').value`), 'Task 2')
  await browser.drag('.task-container[data-task="0"] .task-name', '.task-container[data-task="2"] .task-name')
  await close()
  await open()
  assert.equal(await browser.evaluate(`document.querySelector('${unnamed}').value`), 'Task 1')
})

test('the key that closes tabs closes the one that has the focus, not the one on screen', async () => {
  const focused = () => browser.evaluate<string>('document.activeElement.dataset.title')
  for (let presses = 0; presses < 9; presses++) {
    const title = await focused()
    if (title === 'trees') break
    browser.press('Up')
    await browser.until(`document.activeElement.dataset.title !== '${title}'`)
  }
  browser.press('ctrl+w')
  await browser.until(`!document.querySelector('${item('trees')}')`)
  assert.equal(await focused(), 'roses')
  const { Garden, 'Task 1': shown } = await shownTasks()
  assert.deepEqual(Garden, ['roses'])
  assert.ok(shown?.includes('New Tab'))
})

test('two words find a tab, also in a closed task, and Enter goes there', async () => {
  browser.type('t')
  await browser.until(`document.activeElement.id === 'task-search-input'`)
  browser.type('attic old')
  await browser.until(`document.querySelectorAll('.task-tab-item:not([hidden])').length === 1`)
  assert.deepEqual(await shownTasks(), { Old: ['attic'] })
  browser.press('Return')
  await browser.until(`document.querySelector('.tab-item.active .title').textContent === 'attic'`)
})

for (const [key, field] of Object.entries({ 'ctrl+t': 'tab-editor-input', 'ctrl+f': 'findinpage-input' })) {
  test(`${key} leaves the tasks for what it opens, which gets the letters`, async () => {
    browser.press(key)
    await browser.until(`!document.querySelector('.task-container')`)
    browser.type('seen')
    await browser.until(`document.getElementById('${field}').value === 'seen'`)
    assert.ok(await browser.evaluate(`document.getElementById('${field}').checkVisibility()`))
  })
}

test('what is typed while the new task is shown among the others stands in its address bar', async () => {
  browser.press('ctrl+n')
  await browser.until(`document.querySelector('.task-container')`)
  browser.type('typed at once')
  await browser.until(`document.getElementById('tab-editor-input').value === 'typed at once'`)
})
