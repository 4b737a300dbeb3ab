import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { after, before, test } from 'node:test'
import { clickButton } from '../agent/panel.ts'
import { invoke } from '../support/ipc.ts'
import { visit } from '../support/tabs.ts'
import { becomes } from '../support/wait.ts'
import {
  beginRecording,
  browser,
  claude,
  closeWorkshop,
  counts,
  file,
  host,
  openWorkshop,
  reviewed,
  run,
  saveAs,
  saveAsking,
  says,
  shop,
  stored,
  typeInto,
} from './workshop.ts'

before(openWorkshop)
after(closeWorkshop)

test('a title with the value that is asked each time follows it', async () => {
  const page = await beginRecording('/find')
  await typeInto(page, 'input', 'A-1001')
  browser.press('Tab')
  await page.until(`document.querySelector('h1').innerText === 'Order A-1001'`)
  await page.click('button')
  await counts(3)
  // Two quick clicks are one step.
  await page.click('button')
  await saveAsking('Print')
  assert.doesNotMatch(readFileSync(file, 'utf8'), /A-1001/)
  await run('Print', { Number: 'A-1002' })
  await says('action: Skill "Print": done')
  await becomes(() => shop.requests, ['GET /find', ...Array(2).fill('GET /printed?Order%20A-1002')])
})

test('the customer that was open stays alone when nobody is found for what is asked', async () => {
  const page = await beginRecording('/desk')
  await typeInto(page, 'input', 'ann@shop.test')
  browser.press('Tab')
  await page.until(`document.querySelector('h2').innerText === 'Ann'`)
  await page.click('button')
  await counts(3)
  await saveAsking('Lock')
  await run('Lock', { Mail: 'bob@shop.test' })
  await says('action: Skill "Lock": done')
  await becomes(() => shop.requests, ['GET /desk', 'GET /blocked?Bob'])
  claude.plan = [{ text: 'Who?' }]
  await run('Lock', { Mail: 'eve@shop.test' })
  await says('assistant: Who?')
  assert.deepEqual(shop.requests, ['GET /desk'])
})

test('nobody is taken for the one who is asked for because a title repeats the search, or an address is alike or for something else', async () => {
  const page = await beginRecording('/clients')
  await typeInto(page, 'input', 'bob@shop.test')
  browser.press('Tab')
  await page.until(`document.querySelector('h2').innerText === 'bob'`)
  await page.click('button')
  await counts(3)
  await saveAsking('Ban')
  await run('Ban', { Mail: 'dora@shop.test' })
  await says('action: Skill "Ban": done')
  await becomes(() => shop.requests, ['GET /clients', 'GET /blocked?dora'])
  for (const missing of ['eve@shop.test', 'ann@shop.test', 'dora@bank.test']) {
    claude.plan = [{ text: `No ${missing}?` }]
    await run('Ban', { Mail: missing })
    await says(`assistant: No ${missing}?`)
    assert.deepEqual(shop.requests, ['GET /clients'])
  }
})

test('whom a number has found is left alone when another one is asked for', async () => {
  shop.layout = 'first'
  const page = await beginRecording('/people')
  await typeInto(page, 'input', '4711')
  await page.until(`document.querySelector('button') !== null`)
  await page.click('button')
  await counts(3)
  await saveAsking('Block')
  await run('Block', { Number: '4711' })
  await says('action: Skill "Block": done')
  await becomes(() => shop.requests, ['GET /people', 'GET /blocked?Ann'])
  shop.layout = 'renamed'
  claude.plan = [{ text: 'Bob?' }]
  await run('Block', { Number: '4712' })
  await says('assistant: Bob?')
  assert.deepEqual(shop.requests, ['GET /people'])
})

test('the recorded ticket is not opened again where the page shows it for an address that nobody has', async () => {
  const peers = { list: 'html > body > table > tbody', names: ['New laptop'] }
  const link = { tag: 'a', text: 'New laptop', href: '/ticket', row: 'Cy', up: '2' }
  const steps = [
    { t: 'type', el: { tag: 'input', type: 'search', name: 'q' }, value: 'cy@shop.test' },
    { t: 'click', el: link, peers },
  ]
  const entries = steps.map((step, index) => ({ step, index }))
  await invoke(browser, 'skills:save', { name: 'Ticket', steps: entries, ask: { 0: 'Who' } })
  for (const [who, end, requests] of [
    [
      'eve@shop.test',
      `error: Step 2 can't be replayed ("New laptop" beside "Cy" may be what a search had found at the recording, and today something else is asked for). The agent is taking over.`,
      [],
    ],
    ['cy@shop.test', 'action: Skill "Ticket": done', ['GET /ticket']],
  ] as const) {
    const page = await visit(browser, `${shop.address}/end`)
    await page.evaluate(
      `document.body.innerHTML = '<input type="search" name="q"><table><tr><td><a href="/ticket">New laptop</a><td>Cy</table>'`,
    )
    claude.plan = [{ text: 'Whose?' }]
    await run('Ticket', { Who: who })
    await says(end)
    assert.deepEqual(shop.requests, requests)
  }
})

test('a line is added to what a text says by then, and a message is sent by Enter', async () => {
  shop.layout = 'first'
  const page = await beginRecording('/notes')
  await page.click('textarea')
  browser.press('ctrl+End')
  browser.type('\nMilk')
  await page.until(`document.activeElement.value === 'Tea\\nMilk'`)
  await page.click('button')
  await typeInto(page, 'div', 'Done')
  browser.press('Return')
  await counts(5)
  await clickButton(browser, 'Stop')
  await becomes(reviewed, [
    `Open ${host}/notes`,
    'Type "Milk" after the text in "Notes"',
    'Click "Save"',
    'Type "Done" in "Message"',
    'Press Enter',
  ])
  await saveAs('Notes')
  shop.layout = 'renamed'
  await run('Notes', {})
  await says('action: Skill "Notes": done')
  await becomes(() => shop.requests, ['GET /notes', 'GET /saved?Eggs%0AMilk', 'GET /said?Done'])
})

test('a letter gets its day from a calendar, and keeps the lines above its name', async () => {
  shop.layout = 'first'
  const page = await beginRecording('/letter')
  await page.click('input')
  await page.click('#days button')
  await page.click('[contenteditable] div')
  browser.type('Hello')
  await page.until(`document.querySelector('[contenteditable]').innerText.startsWith('Hello')`)
  await page.click('body > button')
  await counts(5)
  await clickButton(browser, 'Stop')
  await saveAs('Letter')
  shop.layout = 'renamed'
  await run('Letter', {})
  await says('action: Skill "Letter": done')
  await becomes(() => shop.requests, ['GET /letter', 'GET /sent?May%203Hello%0A%0A%0AAda'])
})

test('the lines of a text stay apart where the editor draws each new one itself', async () => {
  const page = await beginRecording('/mail')
  await typeInto(page, 'div', 'Dear')
  browser.press('Return')
  await page.until(`document.querySelectorAll('div > div').length === 2`)
  browser.type('Ada')
  await page.click('button')
  await counts(3)
  await clickButton(browser, 'Stop')
  await saveAs('Mail')
  await run('Mail', {})
  await says('action: Skill "Mail": done')
  await becomes(() => shop.requests, ['GET /mail', 'GET /mailed?Dear%0AAda'])
})

test('lines are added where the editor puts in every letter itself', async () => {
  const page = await beginRecording('/list')
  await page.click('div')
  browser.press('ctrl+End', 'Return')
  browser.type('Milk')
  browser.press('shift+Return')
  browser.type('Eggs')
  await page.click('button')
  await counts(3)
  await clickButton(browser, 'Stop')
  await saveAs('List')
  await run('List', {})
  await says('action: Skill "List": done')
  await becomes(() => shop.requests, ['GET /list', 'GET /listed?Tea%0AMilk%0AEggs'])
})

test('what is written in an editor names nothing, and its headings are left to the agent', async () => {
  for (const name of ['Plan', 'Any plan']) {
    const page = await beginRecording('/plan')
    await typeInto(page, 'div', '# ')
    await page.until(`document.querySelectorAll('h1').length === 2`)
    browser.type('Secret\nTea')
    await page.click('button')
    await counts(3)
    await clickButton(browser, 'Stop')
    await becomes(reviewed, [`Open ${host}/plan`, 'Type "1. Secret\nTea" in "div"', 'Click "Save"'])
    if (name === 'Any plan') await browser.click('.skill-ask input')
    await saveAs(name)
  }
  const asking = stored().find(({ name }) => name === 'Any plan')!
  assert.doesNotMatch(JSON.stringify(asking), /Secret|Tea/)
  await run('Any plan', { 'Value 2': 'Lion\nMilk' })
  await says('action: Skill "Any plan": done')
  await becomes(() => shop.requests, ['GET /plan', 'GET /planned?Lion%0AMilk'])
  claude.plan = [{ text: 'A heading?' }]
  await run('Plan', {})
  await says('assistant: A heading?')
  assert.deepEqual(shop.requests, ['GET /plan'])
})

test('a text for a field of several lines is asked for in one', async () => {
  shop.layout = 'first'
  const page = await beginRecording('/notes')
  await page.click('textarea')
  browser.press('ctrl+End')
  browser.type(', milk')
  await page.click('button')
  await counts(3)
  await saveAsking('Shopping')
  await run('Shopping', { Notes: ', rice\nSalt' })
  await says('action: Skill "Shopping": done')
  await becomes(() => shop.requests, ['GET /notes', 'GET /saved?Tea%2C%20rice%0ASalt'])
})

test('a text is typed over another than at the recording only where the user has replaced all of it', async () => {
  const cases: [name: string, keys: string[], typed: string][] = [
    ['Whole', ['ctrl+a'], 'r'],
    ['Part', ['ctrl+Home', 'Right'], 'Trea'],
    ['Undone', ['ctrl+a', 'x', 'ctrl+z', 'ctrl+Home', 'Right'], 'Trea'],
  ]
  shop.layout = 'first'
  for (const [name, keys, typed] of cases) {
    const page = await beginRecording('/notes')
    await page.click('textarea')
    for (const key of keys) browser.press(key)
    browser.type('r')
    await page.until(`document.activeElement.value === '${typed}'`)
    await page.click('button')
    await counts(3)
    await clickButton(browser, 'Stop')
    await becomes(reviewed, [`Open ${host}/notes`, `Type "${typed}" in "Notes"`, 'Click "Save"'])
    await saveAs(name)
  }
  await run('Part', {})
  await says('action: Skill "Part": done')
  await becomes(() => shop.requests, ['GET /notes', 'GET /saved?Trea'])
  shop.layout = 'renamed'
  await run('Whole', {})
  await says('action: Skill "Whole": done')
  await becomes(() => shop.requests, ['GET /notes', 'GET /saved?r'])
  for (const name of ['Part', 'Undone']) {
    claude.plan = [{ text: 'Eggs?' }]
    await run(name, {})
    await says('assistant: Eggs?')
    assert.deepEqual(shop.requests, ['GET /notes'])
  }
})
