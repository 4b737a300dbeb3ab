import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { clickButton, entries, IS_RUNNING } from '../agent/panel.ts'
import type { TabPage } from '../support/browser.ts'
import { invoke } from '../support/ipc.ts'
import { openTab, visit } from '../support/tabs.ts'
import { becomes } from '../support/wait.ts'
import {
  beginRecording,
  browser,
  claude,
  closeWorkshop,
  counts,
  lastTask,
  openWorkshop,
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
  const wasSent = `<button>Send</button><p role="status">1 letter sent.</p>`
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
    ['Greeted', greets.replace('alert', 'status'), 'action: Skill "Greeted": done'],
    ['Greeted', '<button>Send</button>', 'action: The page says: "Shop /end"'],
    ['Asked', stays, 'action: Skill "Asked": after this step, the page asks: "€38 Send Not now"'],
    ['Greeted', wasSent, 'action: Skill "Greeted": all steps ran, see what the page says'],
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

test('whoever declines what the page asks ends the replay, and no agent does it instead', async () => {
  const asked = claude.requests.length
  await saveReturn()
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
      <button id="file" onclick="fetch('/filed'); told.textContent = 'Filed'">File</button>
      <p role="status">Two drafts</p><p role="status" id="told"></p>\``)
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
  // Only what the last click has brought.
  assert.equal(steps.at(-1)?.says?.length, 1)

  const again = steps.slice(1).map(step => ({ step: { ...step, endsAs: undefined, says: undefined } }))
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
