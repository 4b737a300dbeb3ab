import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { traceOf } from '../../main/skills/told.ts'
import { clickButton, entries, IN_COMPOSER, IS_RUNNING } from '../agent/panel.ts'
import type { TabPage } from '../support/browser.ts'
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
  lastTask,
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

test('a form that lacks something is not taken for sent', async () => {
  const page = await visit(browser, `${shop.address}/end`)
  await page.evaluate(`document.body.innerHTML = \`
    <form onsubmit="city.ariaInvalid = null; fetch('/sent?' + city.value); reset(); checkValidity(); return false">
      <input name="city" required aria-invalid="true"><button>Send</button></form>\``)
  const send = { t: 'click', el: { tag: 'button', text: 'Send' } }
  const type = { t: 'type', el: { tag: 'input', name: 'city' }, value: 'Bonn' }
  await invoke(browser, 'skills:save', { name: 'Empty', steps: [{ step: send }, { step: send }] })
  await invoke(browser, 'skills:save', { name: 'Full', steps: [{ step: type }, { step: send }] })
  claude.plan = [{ text: 'Which city?' }]
  await run('Empty', {})
  await says('assistant: Which city?')
  await says(
    'error: Step 1 did not match the page (the form was not sent, because "city" is missing or wrong). The agent is taking over.',
  )
  await run('Full', {})
  await says('action: Skill "Full": done')
  await becomes(() => shop.requests, ['GET /sent?Bonn'])
})

test('a form that the page or its server refuses is not taken for sent', async () => {
  const send = { t: 'click', el: { tag: 'button', text: 'Send' } }
  const type = { t: 'type', el: { tag: 'input', name: 'city' }, value: 'Bonn' }
  await invoke(browser, 'skills:save', { name: 'Refused', steps: [{ step: type }, { step: send }] })
  const cases = [
    [
      `onsubmit="this.city.ariaInvalid = 'true'; return false"`,
      'the form was not sent, because "city" is missing or wrong',
    ],
    ['action="/refused" method="post"', 'the site answered with error 422'],
    [
      `onsubmit="fetch('/refused', { method: 'POST' }); return false"`,
      'after this step, the site answered 422 Unprocessable Entity',
    ],
    [
      `onsubmit="document.body.innerHTML = '<input name=user><input type=password>'; return false"`,
      'after this step, the site asks for a login',
    ],
  ]
  for (const [form, reason] of cases) {
    const page = await visit(browser, `${shop.address}/end`)
    await page.evaluate(
      `document.body.innerHTML = ${JSON.stringify(`<form ${form}><input name="city"><input aria-invalid="true"><button>Send</button></form>`)}`,
    )
    claude.plan = [{ text: 'I see.' }]
    await run('Refused', {})
    await says(`error: Step 2 did not match the page (${reason}). The agent is taking over.`)
    await says('assistant: I see.')
    // What may have been sent must not be sent again.
    const isSent = !reason?.startsWith('the form was not sent')
    assert.match(lastTask(), isSent ? /\[carried out\] 2\. .*Step 2 was carried out/s : /\[failed here\] 2\./)
  }
  const known = { ...send, keepsLogin: true }
  await invoke(browser, 'skills:save', { name: 'Usual login', steps: [{ step: type }, { step: known }] })
  const thanks = await visit(browser, `${shop.address}/end`)
  await thanks.evaluate(
    `document.body.innerHTML = ${JSON.stringify(`<form ${cases.at(-1)![0]}><input name="city"><button>Send</button></form>`)}`,
  )
  await run('Usual login', {})
  await says('action: Skill "Usual login": done')
  const choose = { t: 'select', el: { tag: 'select', name: 'city' }, value: 'Bonn' }
  await invoke(browser, 'skills:save', { name: 'Chosen', steps: [{ step: choose }, { step: choose }] })
  const page = await visit(browser, `${shop.address}/end`)
  await page.evaluate(
    `document.body.innerHTML = '<select name="city" onchange="fetch(\\'/refused\\', { method: \\'POST\\' })"><option>Rome<option>Bonn</select>'`,
  )
  claude.plan = [{ text: 'I see.' }]
  await run('Chosen', {})
  await says(
    'error: Step 1 did not match the page (after this step, the site answered 422 Unprocessable Entity). The agent is taking over.',
  )
})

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

test('a question at the end is told, unless it was there when the skill was recorded', async () => {
  const send = { t: 'click', el: { tag: 'button', text: 'Send' } }
  const steps = [{ step: send }, { step: send }]
  await invoke(browser, 'skills:save', { name: 'Asked', steps })
  await invoke(browser, 'skills:save', {
    name: 'Usual',
    steps: [steps[0], { step: { ...send, leaves: ['Yes|No'] } }],
  })
  await invoke(browser, 'skills:save', {
    name: 'Thanked',
    steps: [steps[0], { step: { ...send, endsAs: 'Thank you' } }],
  })
  await invoke(browser, 'skills:save', {
    name: 'Greeted',
    steps: [steps[0], { step: { ...send, says: ['1 letter sent.'] } }],
  })
  const opens = `<button onclick="this.nextElementSibling.open = globalThis.isAgain; isAgain = true">Send</button>
    <dialog>Sure? <button>Yes</button> <button>No</button></dialog>`
  const stays = `<dialog open><b>€14</b> <button onclick="this.previousElementSibling.textContent = '€38'">Send</button>
    <button>Not now</button></dialog>`
  const works = `<button onclick="const dialog = this.nextElementSibling; dialog.open = globalThis.isAgain; isAgain = true;
      if (dialog.open) setTimeout(() => { dialog.innerHTML = 'Full. Wait? <button>Yes</button> <button>No</button>' }, 5000)">Send</button>
    <dialog>Sending <progress></progress></dialog>`
  const leaves = `<button onclick="if (globalThis.isAgain) location = '/closed'; isAgain = true">Send</button>
    <p role="alert">We close at 6.</p>`
  const greets = `<button onclick="if (globalThis.isAgain) this.nextElementSibling.textContent = '2 letters sent.'; isAgain = true">Send</button>
    <p role="alert"></p>`
  const cases = [
    ['Asked', leaves, 'action: The page says: "Not sent"'],
    ['Asked', works, 'action: Skill "Asked": after this step, the page asks: "Full. Wait? Yes No"'],
    ['Asked', opens, 'action: Skill "Asked": after this step, the page asks: "Sure? Yes No"'],
    [
      'Usual',
      opens,
      'action: The page says: "Sure? Yes No"',
      'action: Skill "Usual": all steps ran, see what the page says',
    ],
    ['Thanked', '<button>Send</button>', 'action: The page says: "Shop /end"'],
    ['Greeted', greets, 'action: Skill "Greeted": done'],
    ['Greeted', '<button>Send</button>', 'action: The page says: "Shop /end"'],
    ['Asked', stays, 'action: Skill "Asked": after this step, the page asks: "€38 Send Not now"'],
  ] as const
  for (const [name, body, ...told] of cases) {
    const page = await visit(browser, `${shop.address}/end`)
    await page.evaluate(`document.body.innerHTML = ${JSON.stringify(body)}`)
    await run(name, {})
    for (const entry of told) await says(entry)
    assert.doesNotMatch((await entries(browser)).join(), /We close at 6/)
  }
  const { lastResult } = stored().find(({ name }) => name === 'Usual') ?? {}
  assert.equal(lastResult, 'all steps ran, and the page said something')
})

test('a form that a plain sentence refuses is not taken for sent, where it was emptied at the recording', async () => {
  const page = await beginRecording('/join')
  await typeInto(page, 'input', 'Bo')
  await page.click('button')
  await counts(3)
  await saveAsking('Join')
  await run('Join', { Name: 'Cy' })
  await says('action: Skill "Join": done')
  await run('Join', { Name: 'Ada' })
  await says('action: Skill "Join": all steps ran, see what the page says')
})

test('another notice than at the recording keeps the next step away', async () => {
  const apply = { t: 'click', el: { tag: 'button', text: 'Apply' }, says: ['Code applied'] }
  const pay = { t: 'click', el: { tag: 'button', text: 'Pay' } }
  await invoke(browser, 'skills:save', { name: 'Coffee', steps: [{ step: apply }, { step: pay }] })
  await invoke(browser, 'skills:save', {
    name: 'Tea',
    steps: [{ step: { ...apply, says: undefined } }, { step: pay }],
  })
  for (const [name, before, notice, isUsual] of [
    ['Coffee', '', 'Code applied', true],
    ['Coffee', '', 'This code has expired', false],
    ['Tea', '', '', true],
    ['Tea', 'Closed on Monday', '', true],
    ['Tea', 'This code has expired', 'This code has expired', false],
  ] as const) {
    const page = await visit(browser, `${shop.address}/end`)
    await page.evaluate(`document.body.innerHTML = \`<button onclick="${notice && `note.textContent = '${notice}'`}">Apply</button>
      <button onclick="fetch('/paid')">Pay</button><p id="note" role="alert">${before}</p>\``)
    claude.plan = [{ text: 'I see.' }]
    await run(name, {})
    await says(isUsual ? `action: Skill "${name}": done` : `action: The page says: "${notice}"`)
    if (!isUsual) await says('assistant: I see.')
    assert.deepEqual(shop.requests, isUsual ? ['GET /paid'] : [])
  }
})

test('what the page makes of typed texts is awaited, and a refusal keeps the next step away', async () => {
  const steps = [
    { t: 'type', el: { tag: 'input', name: 'code' }, value: 'SAVE10' },
    { t: 'type', el: { tag: 'input', name: 'email' }, value: 'mia@example.com' },
    { t: 'click', el: { tag: 'button', text: 'Pay' } },
  ]
  await invoke(browser, 'skills:save', { name: 'Voucher', steps: steps.map(step => ({ step })) })
  const refuse = "note.textContent = 'This code has expired'"
  for (const [code, email, requests] of [
    ['', "fetch('/end').then(() => { price = 'reduced' })", ['GET /end', 'GET /reduced']],
    [refuse, '', []],
    ['', refuse, []],
    ['', "this.ariaInvalid = 'true'", []],
  ] as const) {
    const page = await visit(browser, `${shop.address}/end`)
    await page.evaluate(`price = 'full'; document.body.innerHTML = \`<input name="code" onblur="${code}">
      <input name="email" onblur="${email}"><small id="note" role="alert"></small><button onclick="fetch(price)">Pay</button>\``)
    claude.plan = [{ text: 'I see.' }]
    await run('Voucher', {})
    await says(requests.length > 0 ? 'action: Skill "Voucher": done' : 'assistant: I see.')
    assert.deepEqual(shop.requests, requests)
  }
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

test('only the banner about cookies may stay away, and nothing else that went with its click', async () => {
  shop.layout = 'first'
  const page = await beginRecording('/news')
  for (const id of ['add', 'ok', 'send', 'close', 'end']) await page.click(`#${id}`)
  await counts(6)
  await clickButton(browser, 'Stop')
  await saveAs('News')
  const steps = stored().find(({ name }) => name === 'News')?.steps
  assert.deepEqual(
    steps?.map(step => step.pastBanner),
    [undefined, undefined, undefined, true, undefined, undefined],
  )

  shop.layout = 'renamed'
  await run('News', {})
  await says('action: Skill "News": done')
  await becomes(() => shop.requests, ['GET /news', 'GET /sent', 'GET /ended'])
})

test("a replay waits for what lies over its target to go, and for the answer to a page's dialog", async () => {
  const steps = [
    { t: 'navigate', url: `${shop.address}/return` },
    { t: 'click', el: { tag: 'button', text: 'Return' } },
    { t: 'type', el: { tag: 'input', aria: 'Remark' }, value: 'Broken' },
  ]
  await invoke(browser, 'skills:save', { name: 'Return', steps: steps.map(step => ({ step })) })
  await run('Return', {})
  await browser.until(`document.activeElement.closest('.page-dialog')`)
  // Nobody has read it sooner.
  await sleep(1000)
  browser.press('Return')
  await browser.until(IN_COMPOSER)
  await says('action: Skill "Return": done')
  await becomes(() => shop.requests, ['GET /return', 'GET /feedback', 'GET /remark?Broken'])
})

test('whoever declines what the page asks ends the replay, and no agent does it instead', async () => {
  const asked = claude.requests.length
  await run('Return', {})
  await browser.until(`document.querySelector('.page-dialog')`)
  await openTab(browser, `${shop.address}/elsewhere`)
  await clickButton(browser, 'The page asks: "Sure?"')
  await browser.until(`document.activeElement.closest('.page-dialog')`)
  // Nobody has read it sooner, and the page before may still be getting the keyboard.
  await sleep(500)
  browser.press('Escape')
  await says('error: The skill stopped at step 2 (you declined what the page asked: "Sure?").')
  await browser.until(`!${IS_RUNNING}`)
  assert.equal(stored().find(({ name }) => name === 'Return')?.lastResult, 'stopped at step 2')
  assert.deepEqual(shop.requests, ['GET /return', 'GET /elsewhere'])
  assert.equal(claude.requests.length, asked)
})

test('a no that was recorded is no end of the replay', async () => {
  const show = (page: TabPage) =>
    page.evaluate(`document.body.innerHTML = \`
      <button id="send" onclick="fetch(!confirm('A copy of 7 pages, too?') && confirm('Send it?') ? '/sent' : '/no')">Send</button>
      <button id="file" onclick="fetch('/filed')">File</button>\``)
  const answer = async (question: string, button: string) => {
    await browser.until(`document.querySelector('.page-dialog')?.innerText.includes('${question}')`)
    await browser.click(`.page-dialog .dialog-buttons ${button}`)
  }
  const no = 'button:first-child'
  const page = await beginRecording('/end')
  await show(page)
  await page.click('#send')
  await answer('A copy', no)
  await answer('Send it?', '.primary')
  await page.click('#file')
  await counts(3)
  await clickButton(browser, 'Stop')
  await saveAs('Letter')
  const steps = stored().find(({ name }) => name === 'Letter')?.steps ?? []
  assert.deepEqual(
    steps.map(step => step.declines),
    [undefined, ['A copy of pages, too?'], undefined],
  )

  const again = steps.slice(1).map(step => ({ step: { ...step, endsAs: undefined } }))
  await invoke(browser, 'skills:save', { name: 'Again', steps: again })
  await show(await visit(browser, `${shop.address}/end`))
  await run('Again', {})
  await answer('A copy', no)
  await answer('Send it?', '.primary')
  await says('action: Skill "Again": done')
  await becomes(() => shop.requests, ['GET /sent', 'GET /filed'])

  await run('Again', {})
  await answer('A copy', no)
  await answer('Send it?', no)
  await says('error: The skill stopped at step 1 (you declined what the page asked: "Send it?").')
})
