import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { traceOf } from '../../main/skills/told.ts'
import { clickButton, IN_COMPOSER } from '../agent/panel.ts'
import { invoke } from '../support/ipc.ts'
import { openTab, showsTabs, visit } from '../support/tabs.ts'
import { becomes } from '../support/wait.ts'
import {
  beginRecording,
  browser,
  claude,
  closeWorkshop,
  counts,
  host,
  openWorkshop,
  reviewed,
  run,
  saveAs,
  saveAsking,
  saveReturn,
  says,
  shop,
  stored,
  typeInto,
} from './workshop.ts'

before(openWorkshop)
after(closeWorkshop)

test('a form is not sent without a choice that left no step, but without a text that is left out today', async () => {
  const page = await beginRecording('/visit')
  await page.click('b')
  await typeInto(page, '[name="room"]', 'Oak')
  await page.click('x-button')
  await counts(3)
  await saveAsking('Visit')
  claude.plan = [{ text: 'Which day?' }]
  await run('Visit', { Room: 'Elm' })
  await says(`error: Step 3 can't be replayed ("Day" would be left empty). The agent is taking over.`)
  await says('assistant: Which day?')
  assert.deepEqual(shop.requests, ['GET /visit'])
  shop.requests.length = 0
  shop.layout = 'renamed'
  // As an app may run it.
  await invoke(browser, 'skills:run', { id: stored().at(-1)!.id, params: { Room: '' } })
  shop.layout = 'first'
  assert.deepEqual(shop.requests, [
    'GET /visit',
    'GET /booked?keys=1&day=17&room=&meal=lunch&renamed=1&guest=Ann',
  ])
})

test('a form is not sent without what was filled in before the recording began', async () => {
  const page = await beginRecording('/join', async page => {
    await typeInto(page, 'input', 'Bo')
    await page.until(`document.activeElement.value === 'Bo'`)
    await page.click('[name="news"]')
  })
  await page.click('button')
  await counts(2)
  await clickButton(browser, 'Stop')
  await saveAs('Late')
  claude.plan = [{ text: 'Who?' }]
  await run('Late', {})
  await says(
    `error: Step 2 can't be replayed ("Name" and "News" would be left empty). The agent is taking over.`,
  )
  await says('assistant: Who?')
  assert.deepEqual(shop.requests, ['GET /join'])
})

test('what is written in a web component goes to the agent, and no form is sent without it', async () => {
  const page = await beginRecording('/visit')
  await page.click('x-guest')
  browser.type('Ann')
  await page.click('x-meal')
  await page.click('x-button')
  await counts(4)
  await clickButton(browser, 'Stop')
  await saveAs('Guest')
  claude.plan = [{ text: 'Which guest?' }]
  await run('Guest', {})
  await says(
    `error: Step 2 can't be replayed (what was done in "Guest" can't be recorded). The agent is taking over.`,
  )
  assert.deepEqual(shop.requests, ['GET /visit'])
})

test('a row that only the pointer marks, a tick in a menu and the key that sends leave a step each', async () => {
  const page = await beginRecording('/end')
  await page.evaluate(`document.body.innerHTML = \`<div style="cursor: pointer">Ann</div>
    <div style="cursor: pointer; display: flex"><b>Bob</b> <button style="flex: 1">Call</button></div>
    <p role="menuitemcheckbox" aria-checked="false">Urgent</p><textarea aria-label="Text"></textarea>\``)
  await page.click('div')
  await page.click('b')
  await page.click('p')
  await page.click('textarea')
  browser.type('Hi')
  browser.press('ctrl+Return')
  await counts(6)
  await clickButton(browser, 'Stop')
  // A click in the middle of a row could hit its button.
  const steps = ['Click "Ann"', 'Use "Bob Call"', 'Click "Urgent"', 'Type "Hi" in "Text"', 'Use "Ctrl+Enter"']
  await becomes(async () => (await reviewed()).slice(1), steps)
  await clickButton(browser, 'Discard')
})

test('a formatted text goes to the agent, which hears nothing of a changed page', async () => {
  const el = { tag: 'input', name: 'city' }
  const step = { t: 'type', el, value: 'Bonn', formats: ['bold'] }
  await invoke(browser, 'skills:save', { name: 'Bold', steps: [{ step }, { step }] })
  const page = await visit(browser, `${shop.address}/end`)
  await page.evaluate(`document.body.innerHTML = '<input name="city">'`)
  claude.plan = [{ text: 'I see.' }]
  await run('Bold', {})
  await says(
    `error: Step 1 can't be replayed (the text for "city" is formatted: bold). The agent is taking over.`,
  )
  await says('assistant: I see.')
  assert.doesNotMatch(JSON.stringify(claude.requests.at(-1)), /likely changed/)
})

test('the last field is left, as it was by Stop, but not a search for the list that it has opened', async () => {
  const edit = { t: 'click', el: { tag: 'button', text: 'Edit' } }
  const type = { t: 'type', el: { tag: 'input', name: 'city' }, value: 'Bonn' }
  const choose = { t: 'select', el: { tag: 'select', name: 'city' }, value: 'Bonn' }
  const open = { t: 'navigate', url: `${shop.address}/order` }
  const saves = `onblur="fetch('/saved?' + this.value)"`
  const list = '<ul hidden style="position: absolute; margin: 0"><li>Bonn, Germany</ul>'
  const cases = [
    ['Typed', [edit, type], `<input name="city" ${saves}>`, ['GET /saved?Bonn']],
    [
      'Chosen',
      [edit, choose],
      `<li><select name="city" ${saves}><option>Rome<option>Bonn</select><li>Next`,
      ['GET /saved?Bonn'],
    ],
    ['Gone', [edit, type, open], `<input name="city" ${saves}>`, ['GET /saved?Bonn', 'GET /order']],
    [
      'Searched',
      [edit, type],
      `<input name="city" oninput="nextSibling.hidden = false" ${saves}>${list}`,
      [],
    ],
  ] as const
  for (const [name, steps, field, requests] of cases) {
    await invoke(browser, 'skills:save', { name, steps: steps.map(step => ({ step })) })
    const page = await visit(browser, `${shop.address}/end`)
    await page.evaluate(`document.body.innerHTML = ${JSON.stringify(`<button>Edit</button>${field}`)}`)
    await run(name, {})
    await says(`action: Skill "${name}": done`)
    assert.deepEqual(shop.requests, requests)
  }
})

test('after Stop, a recording learns how the page ends, and nothing of what the user does next', async () => {
  const body = `<button onclick="document.title = 'Paying…'; setTimeout(() => {
      document.title = 'Paid'
      this.nextElementSibling.textContent = 'Thank you'
    }, 3500)">Pay</button><p role="alert"></p><button id="next">Next</button>`
  const pay = async () => {
    const page = await beginRecording('/end')
    await page.evaluate(`document.body.innerHTML = ${JSON.stringify(body)}`)
    await page.click('button')
    await counts(2)
    return page
  }
  const steps = [`Open ${host}/end`, 'Click "Pay"']
  await pay()
  await clickButton(browser, 'Stop')
  await becomes(reviewed, steps)
  await saveAs('Pay')
  const { endsAs, says } = stored().at(-1)?.steps.at(-1) ?? {}
  assert.deepEqual([endsAs, says], [traceOf('Paid', []), [traceOf('Thank you', [])]])

  const page = await pay()
  await clickButton(browser, 'Stop')
  await browser.until(`document.querySelector('.skill-banner .danger').disabled`)
  await page.click('#next')
  await becomes(reviewed, steps)
  await clickButton(browser, 'Discard')

  await openTab(browser, `${shop.address}/elsewhere`)
  await showsTabs(browser, 'Paid', '[Shop /elsewhere]')
  await pay()
  browser.press('ctrl+w')
  await becomes(() => browser.evaluate(`document.querySelectorAll('.tab-item').length`), 1)
  await clickButton(browser, 'Stop')
  await becomes(reviewed, steps)
  await clickButton(browser, 'Discard')
})

test('where the page asks for a file, the agent takes over with the chooser before the user', async () => {
  const page = await visit(browser, `${shop.address}/end`)
  await page.evaluate(`document.body.innerHTML = \`
    <button onclick="Object.assign(document.createElement('input'), { type: 'file' }).click()">Add a photo</button>
    <button onclick="fetch('/posted')">Post</button>\``)
  const steps = ['Add a photo', 'Post'].map(text => ({ step: { t: 'click', el: { tag: 'button', text } } }))
  await invoke(browser, 'skills:save', { name: 'Photo', steps })
  claude.plan = [{ text: 'Which photo?' }]
  await run('Photo', {})
  await says('error: Step 1 did not match the page (the page asks for a file). The agent is taking over.')
  await says('assistant: Which photo?')
  await browser.until(`document.querySelector('.file-chooser')`)
  browser.press('Escape')
  await browser.until(`!document.querySelector('.file-chooser')`)
  assert.deepEqual(shop.requests, [])
})

test('what shows only under the mouse is pointed at', async () => {
  const page = await visit(browser, `${shop.address}/end`)
  await page.evaluate(`document.body.innerHTML = \`
    <style>li > * { display: none } li:hover > * { display: block }</style>
    <ul><li>Teapots<button onclick="fetch('/pots')">All</button><li>Cups<button onclick="fetch('/cups')">All</button>
    <li>More<ul><li>Spoons<ul><li>Steel<button onclick="fetch('/steel')">All</button></ul></ul></ul>\``)
  const steps = ['Steel', 'Teapots'].map(row => ({
    step: { t: 'click', el: { tag: 'button', text: 'All', row, up: '1' } },
  }))
  await invoke(browser, 'skills:save', { name: 'Menu', steps })
  await run('Menu', {})
  await says('action: Skill "Menu": done')
  await becomes(() => shop.requests, ['GET /steel', 'GET /pots'])
})

test("a replay waits for what lies over its target to go, and for the answer to a page's dialog", async () => {
  await saveReturn()
  await run('Return', {})
  await browser.until(`document.activeElement.closest('.page-dialog')`)
  // Nobody has read it sooner.
  await sleep(1000)
  browser.press('Return')
  await browser.until(IN_COMPOSER)
  await says('action: Skill "Return": done')
  await becomes(() => shop.requests, ['GET /return', 'GET /feedback', 'GET /remark?Broken'])
})
