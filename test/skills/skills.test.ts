import assert from 'node:assert/strict'
import { readdirSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import type { StepTarget } from '../../messages/skills.ts'
import { clickButton, entries, IN_COMPOSER, IS_RUNNING } from '../agent/panel.ts'
import { keepTrying, type TabPage } from '../support/browser.ts'
import { invoke } from '../support/ipc.ts'
import { openTab, showsTabs, typeAddress, visit } from '../support/tabs.ts'
import { becomes } from '../support/wait.ts'
import { showView, texts } from './views.ts'
import {
  beginRecording,
  browser,
  claude,
  closeWorkshop,
  counts,
  file,
  host,
  lastTask,
  openWorkshop,
  reviewed,
  run,
  saveAs,
  says,
  shop,
  start,
  stored,
  typeInto,
  userDataPath,
} from './workshop.ts'

/** What the shop was sent while the order was recorded. */
let recorded: string[]

const order = () => run('Order', { Search: 'teapot' })

before(openWorkshop)
after(closeWorkshop)

test('each action of the user becomes one step, and none of a script does', async () => {
  await showView(browser, 'Skills')
  await clickButton(browser, 'Record a new skill')
  await becomes(() => texts(browser, '.agent-refusal'), ['Open the page where the task starts first.'])

  const page = await beginRecording('/')
  await typeInto(page, 'input', 'teapot')
  browser.press('Return')
  await page.until(`document.querySelector('.decoy input').checked`)
  await page.click('li:nth-child(2) button')
  await counts(4)
  browser.press('Tab', 'Tab', 'Down')
  await counts(5)
  await page.click('label[for]')
  await page.click('[value="Courier"]')
  await counts(7)
  browser.press('Tab')
  browser.type('12242030')
  await page.click('[type="range"]')
  browser.press('Right', 'Tab', 'Down', 'shift+Down')
  await typeInto(page, '[contenteditable]', 'Ring twice')
  await page.click('.buy')
  await page.until(`location.pathname === '/order'`)
  await typeAddress(browser, `${host}/feedback`)
  await page.until(`location.pathname === '/feedback'`)
  await typeAddress(browser, `${host}/elsewhere`)
  await page.until(`location.pathname === '/elsewhere' && document.hasFocus()`)
  browser.press('alt+Left')
  await page.until(`document.querySelector('input') !== null`)
  await typeInto(page, 'input', 'Fine')
  await page.until(`document.activeElement.value === 'Fine'`)
  await page.click('[aria-expanded]')
  await typeInto(page, 'p input', 'Bonn')
  await page.until(`document.activeElement.value === 'Bonn'`)
  await clickButton(browser, 'Stop')

  await becomes(reviewed, [
    `Open ${host}`,
    'Type "teapot" in "Search"',
    'Press Enter',
    'Click "Add"',
    'Choose "Large" in "Small Large"',
    'Click "Gift wrap"',
    'Click "Courier"',
    'Type "2030-12-24" in "Day"',
    'Type "51" in "Pieces"',
    'Choose "Milk, Lemon" in "Milk Lemon Sugar"',
    'Type "Ring twice" in "Note"',
    'Click "Buy"',
    `Open ${host}/feedback`,
    `Open ${host}/elsewhere`,
    `Open ${host}/feedback`,
    'Type "Fine" in "Remark"',
    'Click "More"',
    'Type "Bonn" in "City"',
  ])
  await keepTrying('the city is sent', () => shop.requests.includes('GET /city?Bonn'))
  recorded = [...shop.requests]
  assert.ok(
    recorded.includes(
      'POST /order size=L&gift=on&delivery=Courier&day=2030-12-24&pieces=51&extra=Milk&extra=Lemon&note=Ring+twice',
    ),
  )
})

test('a blank name keeps the review as it was, and a value that is asked each time is not stored', async () => {
  await browser.click('.skill-ask input')
  // The list scrolls to the button that is clicked next.
  await browser.until(`document.querySelector('.skill-ask input').checked`)
  await clickButton(browser, 'Save skill')
  await becomes(() => texts(browser, '.agent-sub-view [role="status"]'), ['Give the skill a name.'])
  await saveAs('Order')
  assert.doesNotMatch(readFileSync(file, 'utf8'), /teapot/)
  assert.equal(statSync(file).mode & 0o777, 0o600)
  await clickButton(browser, 'Run')
  await becomes(() => texts(browser, '.agent-card [role="status"]'), ['Fill in "Search" first.'])
})

test('what was chosen from suggestions is chosen anew for another text', async () => {
  const open = (page: TabPage) =>
    page.evaluate(`document.body.innerHTML = \`<input aria-label="To" autocomplete="off">
      ${['Ann Berg', 'Bo Lind'].map(name => `<li role="option" onmousedown="event.preventDefault()" onclick="document.querySelector('input').value = textContent">${name}</li>`).join('')}
      <button onclick="fetch('/sent?' + document.querySelector('input').value)">Send</button>\``)
  const page = await beginRecording('/end')
  await open(page)
  await typeInto(page, 'input', 'ann')
  await page.click('li')
  await page.until(`document.querySelector('input').value === 'Ann Berg'`)
  browser.press('End')
  browser.type(', please')
  await page.until(`document.querySelector('input').value === 'Ann Berg, please'`)
  await page.click('button')
  await counts(5)
  await clickButton(browser, 'Stop')
  await becomes(reviewed, [
    `Open ${host}/end`,
    'Type "ann" in "To"',
    'Click "Ann Berg"',
    'Type ", please" after the text in "To"',
    'Click "Send"',
  ])
  await clickButton(browser, 'Discard')

  const to = { tag: 'input', aria: 'To' }
  const steps = [
    { index: 0, step: { t: 'type', el: to, value: 'ann', keepsFocus: true } },
    { step: { t: 'click', el: { tag: 'li', role: 'option', text: 'Ann Berg' } } },
    { step: { t: 'type', el: to, value: ', please', adds: 'after' } },
    { step: { t: 'click', el: { tag: 'button', text: 'Send' } } },
  ]
  await invoke(browser, 'skills:save', { name: 'Choice', steps, ask: { 0: 'Name' } })
  await open(await visit(browser, `${shop.address}/end`))
  await run('Choice', { Name: 'bo' })
  await says('action: Skill "Choice": done')
  await becomes(() => shop.requests, ['GET /sent?Bo%20Lind,%20please'])
})

test('after a restart, and zoomed, the replay sends the same requests and asks no model', async () => {
  await browser.close()
  await start()
  const page = await visit(browser, `${shop.address}/feedback`)
  const id = await browser.evaluate(`document.querySelector('.tab-item.active').dataset.tab`)
  await invoke(browser, 'callViewMethod', { id, method: 'zoomFactor', args: [1.5] })
  await page.until('devicePixelRatio === 1.5')
  await order()
  await keepTrying('the second half', () => shop.requests.includes('GET /feedback'))
  await says('action: Skill "Order": done')
  assert.equal(await page.evaluate('devicePixelRatio'), 1.5)
  await typeAddress(browser, `${shop.address}/end`)
  await becomes(() => shop.requests, [...recorded, 'GET /end'])
  assert.equal(claude.requests.length, 0)
  assert.equal(stored()[0]?.lastResult, 'ok')
})

test('new ids and a new order are followed, in the tab where the run began, while the user is elsewhere', async () => {
  shop.layout = 'renamed'
  const release = shop.hold('/search')
  await order()
  await keepTrying('the search', () => shop.requests.includes('GET /search?q=teapot'))
  await openTab(browser, `${shop.address}/account`)
  const other = await browser.findPage('/account')
  const refusal = await invoke(browser, 'skills:run', { id: stored()[0]?.id, params: { Search: 'cup' } })
  assert.deepEqual(refusal, { ok: false, error: 'The agent is already working in this window.' })
  const id = await browser.evaluate(`document.querySelector('.tab-item').dataset.tab`)
  await becomes(() => invoke(browser, 'tabs:sleep-prepare', id), { ok: false, reason: 'used by a skill' })
  await invoke(browser, 'agent:run', { text: 'meanwhile' })
  await other.until(`document.readyState === 'complete' && document.hasFocus()`)
  await browser.click('.agent-composer textarea')
  await browser.until(IN_COMPOSER)
  release()
  let typed = ''
  while (await browser.evaluate(`Boolean(${IS_RUNNING})`)) {
    await keepTrying('the next step', async () => (await entries(browser)).length > typed.length / 2 + 4)
    browser.type('ab')
    typed += 'ab'
  }
  await says('action: Skill "Order": done')
  await becomes(() => shop.requests.filter(each => each !== 'GET /account'), recorded)
  await becomes(() => browser.evaluate(`document.querySelector('.agent-composer textarea').value`), typed)
  // A half typed text would keep the keyboard from what a page asks.
  browser.press('ctrl+a', 'BackSpace')
  assert.equal(await other.evaluate('document.forms[0].user.value'), '')
  assert.equal(claude.requests.length, 0)
})

test('the button of another row is not taken for the one of a row that has lost its own', async () => {
  shop.layout = 'sold out'
  claude.plan = [{ text: 'Sold out.' }]
  await order()
  await says('assistant: Sold out.')
  await says(
    'error: Step 4 did not match the page (could not find "Add" beside "cup" on the page). The agent is taking over.',
  )
  assert.match(lastTask(), /\[failed here\] 4\. Click "Add" beside "cup"\n/)
  assert.deepEqual(shop.requests, ['GET /', 'GET /search?q=teapot'])
})

test('a target that is gone hands the rest to the agent, in the tab of the run', async () => {
  shop.layout = 'unwrapped'
  claude.plan = [{ text: 'Taken over.' }]
  await order()
  await says('action: 6. Click "Gift wrap"')
  await browser.click('.tab-item:first-child')
  await says('assistant: Taken over.')
  await says(
    'error: Step 6 did not match the page (could not find "Gift wrap" on the page). The agent is taking over.',
  )
  await showsTabs(browser, 'Shop /feedback', '[Shop /search]')
  assert.match(
    lastTask(),
    /\nI was replaying my recorded skill "Order" in this tab, and step 6 failed: could not/,
  )
  assert.match(lastTask(), /\[done\] 2\. Type your "Search" in "Search" \(value: "teapot"\)\n/)
  assert.match(lastTask(), /\[failed here\] 6\. Click "Gift wrap"\n\[to do\] 7\. Click "Courier"\n/)
  assert.equal(stored()[0]?.lastResult, 'handed to agent at step 6')
})

test('Stop, and the end of its tab, end a replay without the agent', async () => {
  const asked = claude.requests.length
  const release = shop.hold('/')
  await order()
  await says(`action: 1. Open ${host}`)
  await clickButton(browser, 'Stop')
  await says('note: Stopped.')
  await becomes(() => stored()[0]?.lastResult, 'stopped at step 1')

  await order()
  await says(`action: 1. Open ${host}`)
  browser.press('ctrl+w')
  await says('error: The skill stopped at step 1 (The tab was closed).')
  release()
  assert.equal(claude.requests.length, asked)
})

test('a password, a code and a card number are kept nowhere; a login that fills nothing fails', async () => {
  const SECRETS = /hunter2|4111 ?2222 ?3333 ?4444|775533/
  const page = await beginRecording('/account')
  await page.click('.show')
  await typeInto(page, '[name="user"]', 'ada')
  await typeInto(page, '[name="secret"]', 'hunter2')
  browser.press('Return')
  await page.until(`location.pathname === '/pay'`)
  await typeInto(page, '[name="card_number"]', '4111222233334444')
  await typeInto(page, '[name="n"]', '775533')
  await page.click('button')
  await counts(8)
  await page.evaluate(`location = '/order'`)
  await page.until(`location.pathname === '/order' && document.readyState === 'complete'`)
  await page.evaluate(`document.body.innerHTML = \`
    <section><p>Card 4111 2222 3333 4444</p><p>Password: hunter2</p><button>Print</button></section>\``)
  await page.click('button')
  await counts(9)
  await clickButton(browser, 'Stop')
  await becomes(reviewed, [
    `Open ${host}/account`,
    'Click "Show"',
    'Type "ada" in "User"',
    'Fill your saved login',
    'Press Enter',
    'Ask for "card_number" and type it asked each time, never saved',
    'Ask for "SMS code" and type it asked each time, never saved',
    'Click "Pay"',
    'Click "Print"',
  ])
  await saveAs('Pay')
  for (const name of readdirSync(userDataPath).filter(each => each.endsWith('.json')))
    assert.doesNotMatch(readFileSync(join(userDataPath, name), 'utf8'), SECRETS, name)

  claude.plan = [{ calls: [['get_console_logs']] }, { text: 'Please sign in.' }]
  await run('Pay', { card_number: '4111222233334444', 'SMS code': '775533' })
  await says('assistant: Please sign in.')
  await says('error: Step 4 did not match the page (no saved login was filled). The agent is taking over.')
  assert.deepEqual(shop.requests, ['GET /account'])
  assert.doesNotMatch(JSON.stringify([claude.requests, await entries(browser)]), SECRETS)
})

test('a code that the replay has typed makes no login of its form, and is hidden from the agent', async () => {
  const steps = [
    { t: 'navigate', url: `${shop.address}/pay` },
    { t: 'type', el: { tag: 'input', name: 'n' }, sensitive: true },
    { t: 'type', el: { tag: 'input', name: 'card_number' }, value: '1', besidePassword: false },
    { t: 'select', el: { tag: 'button', text: 'Pay' }, value: 'Later' },
  ]
  await invoke(browser, 'skills:save', { name: 'Code', steps: steps.map(step => ({ step })) })
  claude.plan = [{ calls: [['read_page']] }, { text: 'Read.' }]
  await run('Code', { Code: '775533' })
  await says('assistant: Read.')
  await says(
    'error: Step 4 did not match the page (the option "Later" is not in "Pay"). The agent is taking over.',
  )
  assert.match(JSON.stringify(claude.requests.at(-1)), /\(filled\)/)
  assert.doesNotMatch(JSON.stringify(claude.requests.at(-1)), /775533/)
})

test('what stands in the place of an element that is gone is not taken for it', async () => {
  const page = await visit(browser, `${shop.address}/end`)
  await page.evaluate(`document.body.innerHTML = \`
    <nav><button id="delete">Delete all</button><button id="icon"><svg></svg></button></nav>
    <label><input type="radio" name="delivery" id="post">Post</label>
    <label><input type="radio" name="delivery" id="pickup">Pickup</label>
    <select id="size"><option>Small<option>Huge</select>
    <label>Country <select id="country"><option>France<option>Spain</select></label>
    <button disabled>Send</button><button aria-disabled="true">Merge</button><button>Saved</button><button id="wish">Remove wish (2)</button>
    <label for="in-1">Name</label><input id="in-1"><label for="in-2">City</label><input id="in-2">
    <button aria-label="More about Al">More</button><a id="in" href="/inbox">Inbox <b>4</b></a>
    <button id="drafts">Drafts<b>4</b></button>
    <section><button>41</button><button>42 large</button></section>
    Mon<div>Yoga<button>Join</button></div>Tue<div>Spin<button>Join</button></div><div>Yoga<button id="tue">Join</button></div>
    <h4>May 2027</h4><table><td><button id="day">13</button></table>
    <div>Elm <button id="elm">Book</button> <i>taken</i></div>
    <p><button>Accept</button></p><p><button id="accept">Accept</button></p>
    <ul><li><h3>Cup</h3>Sale<p>by Bo</p><button id="bo">Add</button><li><h3>Cup</h3><p>by Al</p><button id="al">Add</button>\``)
  await page.evaluate(readFileSync('dist/skillsPage.js', 'utf8'))
  const radio = { tag: 'input', type: 'radio', name: 'delivery', css: 'label:nth-of-type(2) > input' }
  const cases: [target: StepTarget, found: string | null][] = [
    [{ tag: 'button', css: 'nav > button:nth-of-type(1)', text: 'Save draft' }, null],
    [{ tag: 'button', css: 'nav > button:nth-of-type(1)' }, null],
    [{ tag: 'button', css: 'nav > button:nth-of-type(2)' }, 'icon'],
    [{ tag: 'select', css: 'select', text: 'Small Large' }, 'size'],
    [{ tag: 'select', label: 'Country' }, 'country'],
    [{ tag: 'select', label: 'Country France Spain' }, 'country'],
    [{ tag: 'button', text: 'Send' }, null],
    [{ tag: 'button', text: 'Merge' }, null],
    [{ tag: 'button', text: 'Save' }, null],
    [{ tag: 'button', id: 'wish', text: 'Add wish' }, null],
    [{ tag: 'button', text: 'Remove wish (10)' }, 'wish'],
    [{ tag: 'button', text: 'Remove wish 2' }, null],
    [{ tag: 'input', id: 'in-1', label: 'City' }, 'in-2'],
    [{ tag: 'button', text: 'More', aria: 'More about Bo' }, null],
    [{ tag: 'button', text: '42', css: 'section > button:nth-of-type(2)' }, null],
    [{ tag: 'a', text: 'Inbox 3', href: '/inbox' }, 'in'],
    [{ tag: 'a', text: 'Inbox12', href: '/inbox' }, 'in'],
    [{ tag: 'a', text: 'Inbox 3', href: '/sent' }, null],
    [{ tag: 'button', text: 'Drafts' }, 'drafts'],
    [{ tag: 'button', text: 'Drafts5' }, null],
    [{ tag: 'button', text: '13', group: 'May 2027' }, 'day'],
    [{ tag: 'button', text: '13', group: 'June 2027' }, null],
    [{ tag: 'button', text: 'Book', up: '1', row: 'Elm\ntaken', spot: '1/2' }, 'elm'],
    [{ tag: 'button', text: 'Book', up: '1', row: 'Elm\ntaken', spot: '2/2' }, null],
    [{ tag: 'button', text: 'Join', up: '1', row: 'Yoga', group: 'Tue' }, 'tue'],
    [{ tag: 'button', css: 'p > button', text: 'Accept' }, null],
    [{ tag: 'button', css: 'p:nth-of-type(2) > button', text: 'Accept' }, 'accept'],
    [{ tag: 'button', text: 'Add', up: '1', row: 'Cup\nby Al\nSale' }, null],
    [{ tag: 'button', text: 'Add', up: '1', row: 'Cup\nby Al' }, 'al'],
    [{ tag: 'button', text: 'Add', up: '1', row: 'Pot\nSale' }, null],
    [{ ...radio, label: 'Courier' }, null],
    [{ ...radio, label: 'Post' }, 'post'],
  ]
  for (const [target, found] of cases) {
    const locate = `corvellaSkills.locate(${JSON.stringify(target)})`
    const id = `${locate} && document.querySelector('[data-corv-skill-target]').id`
    assert.equal(await page.evaluate(id), found, JSON.stringify(target))
  }
})

test('of a list, a recording keeps what its row says but for a price and a state, and nothing of the others', async () => {
  const page = await beginRecording('/end')
  const mail = (from: string, subject: string) =>
    `<tr><td>${from}<td>${subject}<td>Today<td><button>Archive</button>`
  const server = (name: string, state: string, button: string) =>
    `<div>Server <!-- -->${name} <b>${state}</b><button>${button}</button></div>`
  const order = (id: number) => `<tr><td>#${id}<td>${id - 999} €<td><button id="cancel">Cancel</button>`
  const card = (name: string, badge: string) =>
    `<div><p>${badge}</p><h3>${name}</h3><button id="${name}">Buy</button></div>`
  await page.evaluate(`document.body.innerHTML = \`
    <table>${mail('Bo', 'Hello')}${mail('Al', 'Lunch?')}${order(1001)}${order(1002)}</table>
    ${card('Cup', 'New')}${card('Pot', 'Sale')}
    <section>${server('1', 'Running', 'Stop')}${server('2', 'Stopped', 'Start')}</section>
    <div class="search-result"><b>Cyd</b><button>Follow</button></div>
    <dl><dt>Dan<dd><button>Call</button><dt>Eve<dd><button>Call</button></dl>
    <main style="position: absolute; top: 0; right: 0"><p>5 €<button>Give</button><p>20 €<button>Give</button></main>
    <aside style="position: absolute; top: 300px; right: 0">Fay asks to join <a href="#" onclick="return false">Accept</a></aside>\``)
  for (const row of [
    'tr:nth-child(2)',
    'tr:nth-child(4)',
    'div:nth-of-type(2)',
    'section div:last-child',
    '.search-result',
    'dd:last-child',
    'main p:last-child',
    'aside',
  ])
    await page.click(`${row} :is(button, a)`)
  await counts(9)
  await clickButton(browser, 'Stop')
  await saveAs('Rows')
  const rows = stored()
    .at(-1)!
    .steps.map(step => 'el' in step && (step.el.row ?? step.el.group?.split('\n')[0]))
  assert.deepEqual(rows, [
    false,
    'Al\nLunch?',
    '#1002',
    'Pot',
    'Server 2',
    'Cyd',
    'Eve',
    '20 €',
    'Fay asks to join',
  ])
})

test('a button is known by its row, its column, its month, its tab, a name in a field or the row above', async () => {
  const page = await beginRecording('/end')
  const item = (name: string, mark = '') =>
    `<div><input value="${name}"><button ${mark}>Remove</button></div>`
  const roles = (...columns: string[]) =>
    `<table><tr><th><th>${columns.join('<th>')}<tr><td>Al<td><input type="checkbox"><td><input type="checkbox" data-it></table>`
  const setting = (name: string, mark = '') => `<p>${name} <span><input type="checkbox" ${mark}></span></p>`
  const settings = (group: string, mark = '') =>
    `<section><h3>${group}</h3>${setting('Replies')}${setting('Likes', mark)}</section>`
  const days = (month: string) =>
    `<h4>${month}</h4><table><tr><td>9 <button>Add</button><td>10 <button data-it>Add</button></table>`
  const bill = (name: string) => `<table><tr><td>${name}<tr><td><button data-it>Pay</button></table>`
  const server = (name: string) =>
    `<div><button aria-expanded="true">${name}</button><div>Runs well <button data-it>Restart</button></div></div>`
  const accounts = (...names: string[]) =>
    names
      .map(name => `<a class="account" href="#" ${name === 'Joint' ? 'data-it' : ''}>${name}</a>`)
      .join(' ')
  const goods = (...rows: [name: string, more: string, mark?: string][]) =>
    rows.map(([name, more, mark = '']) => `<li>${name}<i>${more}</i><button ${mark}>Buy</button>`).join('')
  const tabs = (chosen: string, list: string) =>
    ['Open', 'Sold']
      .map(name => `<button role="tab" aria-selected="${name === chosen}">${name}</button>`)
      .join('') + list
  const host = (state: string, name: string, mark = '') =>
    `<li>${state}<button>${name}</button><button ${mark}>Restart</button>`
  const hours = (project: string, mark = '') =>
    `<li><select><option>Alpha<option ${project === 'Beta' ? 'selected' : ''}>Beta</select><b>0:00</b><button ${mark}>Clear</button>`
  const bills = (customer: string, mark = '') =>
    `<tr><td rowspan="2">${customer}<td>Rent<td><button>Pay</button><tr><td>Heating<td><button ${mark}>Pay</button>`
  const picker = (month: string) =>
    `<select><option>May<option ${month === 'June' ? 'selected' : ''}>June</select><table><tr><td><button data-it>9</button></table>`
  const order = (name: string) =>
    `<main><h2>${name}</h2>${'<p>Part</p>'.repeat(10)}<div><button>Print</button><button data-it>Cancel</button></div></main>`
  const latest = (name: string) =>
    `<main><h1>${name}</h1><section><p>Not sent yet</p><button data-it>Cancel</button></section></main>`
  const invited = (address: string, mark = '') =>
    `<li><input type="email" value="${address}"><button ${mark}>Revoke</button>`
  const calendar = (month: string) =>
    `<button>${month} ▾</button><table><tr><th>mar<tr><td><button data-it>9</button></table>`
  const lastBill = (customer: string) =>
    `<table><tr><th>Who<th>What<tr><td rowspan="2">${customer}<td>Rent<td>Paid<tr><td>Heating<td><button data-it>Pay</button></table>`
  const services = (staging: string, live: string) =>
    `<h3>Staging</h3><ul><li>api ${staging}</ul><h3>Live</h3><ul><li>api ${live}</ul>`
  const deploy = '<button data-it>Deploy</button>'
  const cup = goods(['Cup', '5 €', 'data-it'], ['Pot', '9 €'])
  const cases: [recorded: string, now: string, isFound: boolean][] = [
    [cup, goods(['Pan', '5 €'], ['Pot', '8 €'], ['Cup', '6 €', 'data-it']), true],
    [cup, goods(['Lid', 'Cup'], ['Pot', '9 €']), false],
    [goods(['In stock', 'Pan 20', 'data-it'], ['Sold', 'Pan 24']), goods(['In stock', 'Pan 24']), false],
    [goods(['Cup', '5 €', 'data-it'], ['Cup', '9 €']), goods(['Cup', '9 €'], ['Cup', '7 €']), false],
    [tabs('Open', cup), tabs('Sold', cup.replace('data-it', '')), false],
    [item('Milk') + item('Bread', 'data-it'), item('Tea') + item('Milk') + item('Bread', 'data-it'), true],
    [item('Milk') + item('Bread', 'data-it'), item('Milk') + item('Eggs'), false],
    [roles('Reader', 'Writer'), roles('Reader', 'Admin'), false],
    [roles('Reader', 'Writer'), roles('Reader', 'Writer'), true],
    [settings('Email') + settings('Push', 'data-it'), settings('Email') + settings('Push', 'data-it'), true],
    [days('June 2027'), days('July 2027'), false],
    [bill('Power'), bill('Gas'), false],
    [server('db'), server('web'), false],
    [accounts('Giro', 'Joint', 'Savings'), accounts('Joint', 'Savings'), true],
    [host('Runs', 'web', 'data-it') + host('Off', 'db'), host('Runs', 'db') + host('Off', 'web'), false],
    [hours('Alpha') + hours('Beta', 'data-it'), hours('Beta', 'data-it') + hours('Alpha'), true],
    [
      `<table>${bills('Al', 'data-it')}${bills('Bo')}`,
      `<table>${bills('Bo')}${bills('Al', 'data-it')}`,
      true,
    ],
    [picker('May'), picker('June'), false],
    [order('Order #1'), order('Order #2'), false],
    [order('Order #1'), order('Order #1'), true],
    [latest('Order #1'), latest('Order #2'), false],
    [
      invited('al@a.example') + invited('bo@a.example', 'data-it'),
      invited('al@a.example') + invited('cy@a.example'),
      false,
    ],
    [calendar('May 2027'), calendar('June 2027'), false],
    [lastBill('Al'), lastBill('Bo'), false],
    [services(deploy, ''), services('', deploy), false],
    [services(deploy, ''), services(deploy, '<button>Deploy</button>'), true],
  ]
  const show = (html: string) => page.evaluate(`document.body.innerHTML = ${JSON.stringify(html)}`)
  for (const [index, [before]] of cases.entries()) {
    await show(before)
    await page.click('[data-it]')
    await counts(index + 2)
  }
  await show(item('', 'data-it') + item(''))
  await typeInto(page, 'input', 'Secret gift')
  await page.click('[data-it]')
  await show('<li><input>')
  await typeInto(page, 'input', 'Secret gift')
  browser.press('Return')
  await counts(cases.length + 5)
  await clickButton(browser, 'Stop')
  await saveAs('Beside')
  const targets = stored()
    .at(-1)!
    .steps.map(step => 'el' in step && step.el)
  assert.ok(!JSON.stringify(targets).includes('Secret gift'), 'what was typed names no row')
  const steps = stored().at(-1)!.steps.slice(1)
  await page.evaluate(readFileSync('dist/skillsPage.js', 'utf8'))
  for (const [index, [, now, isFound]] of cases.entries()) {
    await show(now)
    const step = steps[index]!
    const locate = `corvellaSkills.locate(${JSON.stringify('el' in step && step.el)})`
    const isIt = `${locate} && document.querySelector('[data-corv-skill-target]').matches('[data-it]')`
    assert.equal(await page.evaluate(isIt), isFound || null, now)
  }
})
