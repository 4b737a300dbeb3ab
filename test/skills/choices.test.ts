import { after, before, test } from 'node:test'
import { clickButton } from '../agent/panel.ts'
import { becomes } from '../support/wait.ts'
import {
  beginRecording,
  browser,
  closeWorkshop,
  counts,
  host,
  openWorkshop,
  reviewed,
  run,
  saveAs,
  says,
  shop,
  typeInto,
} from './workshop.ts'

before(openWorkshop)
after(closeWorkshop)

test('a suggestion that Enter has taken is taken again, and does not send the form', async () => {
  const cases: [name: string, path: string, isTyped: boolean, sent: string][] = [
    ['Assign', '/assign', true, '/assigned'],
    ['Browse', '/assign', false, '/assigned'],
    ['Refer', '/refer', true, '/referred'],
  ]
  for (const [name, path, isTyped, sent] of cases) {
    const page = await beginRecording(path)
    await page.click(isTyped ? '[name="who"]' : '[name="note"]')
    browser.type(isTyped ? 'Bo' : 'Lamp')
    if (!isTyped) browser.press('shift+Tab')
    browser.press('Down', 'Return')
    if (isTyped) browser.press('Tab')
    if (isTyped) browser.type('Lamp')
    await page.click('button')
    await counts(path === '/refer' ? 4 : 5)
    await clickButton(browser, 'Stop')
    await saveAs(name)
    await run(name, {})
    await says(`action: Skill "${name}": done`)
    await becomes(() => shop.requests, [`GET ${path}`, `GET ${sent}?who=Bob+Stone&note=Lamp`])
  }
})

test('what was chosen is chosen again from lists that take the press, or have no marks on their rows', async () => {
  for (const name of ['Mouse', 'Keys']) {
    const page = await beginRecording('/travel')
    await page.click('#box')
    await page.click('#france')
    await typeInto(page, '#search', 'Be')
    if (name === 'Mouse') await page.click('#bergen')
    else browser.press('Down', 'Return')
    await page.until(`document.querySelector('[name="city"]').value === '7'`)
    await page.click('button')
    await counts(6)
    await clickButton(browser, 'Stop')
    await saveAs(name)
    await run(name, {})
    await says(`action: Skill "${name}": done`)
    await becomes(() => shop.requests, ['GET /travel', 'GET /booked?land=France&city=7'])
  }
})

test('a row within the page that takes the press is chosen again, and one that does nothing is no step', async () => {
  for (const taken of ['nothing', 'click', 'pointerdown&open', 'mousedown']) {
    const page = await beginRecording(`/share?${taken}`)
    await typeInto(page, 'input', 'Bob Stone')
    await page.until(`people.innerText === 'Bob Stone'`)
    await page.click('#people div')
    await page.click('button')
    const choice = taken === 'nothing' ? [] : ['Click "Bob Stone"']
    await counts(3 + choice.length)
    await clickButton(browser, 'Stop')
    const typed = 'Type "Bob Stone" in "Person"'
    await becomes(reviewed, [`Open ${host}/share`, typed, ...choice, 'Click "Share"'])
    if (taken !== 'mousedown') await clickButton(browser, 'Discard')
  }
  await browser.click('.skill-ask input')
  await saveAs('Share')
  await run('Share', { Person: 'Ann Lee' })
  await says('action: Skill "Share": done')
  await becomes(() => shop.requests, ['GET /share?mousedown', 'GET /shared?Ann%20Lee'])
})

test('a list opens again whose field lies behind what it draws', async () => {
  const page = await beginRecording('/expense')
  await page.click('#kind span')
  await page.click('li:last-child')
  await page.click('button')
  await counts(4)
  await clickButton(browser, 'Stop')
  await becomes(reviewed, [`Open ${host}/expense`, 'Click "Kind"', 'Click "Taxi"', 'Click "Save"'])
  await saveAs('Expense')
  await run('Expense', {})
  await says('action: Skill "Expense": done')
  await becomes(() => shop.requests, ['GET /expense', 'GET /spent?Taxi'])
})

test('what was chosen by keys from a list without a field, or in a calendar over its field, is chosen again', async () => {
  const page = await beginRecording('/trip')
  for (const part of ['x-gift', '#day', '#next', '#third', '#of']) await page.click(part)
  browser.press('Tab', 'Return', 'Down', 'Return', 'Tab', 'a', 'Down', 'Tab')
  await page.until(`document.querySelector('[name="seat"]').value === 'Aisle'`)
  await page.click('button')
  await counts(10)
  await clickButton(browser, 'Stop')
  const chosen = ['Gift', 'Day', 'next', '3', 'Country', 'France', 'Seat', 'Aisle', 'Pack']
  await becomes(reviewed, [`Open ${host}/trip`, ...chosen.map(each => `Click "${each}"`)])
  await saveAs('Trip')
  await run('Trip', {})
  await says('action: Skill "Trip": done')
  await becomes(() => shop.requests, ['GET /trip', 'GET /packed?land=France&seat=Aisle&gift=true&day=June+3'])
})

test('what an arrow key has chosen in a closed list is left to the agent', async () => {
  const page = await beginRecording('/end')
  await page.evaluate(`document.body.innerHTML = \`
    <b role="combobox" aria-expanded="false" aria-label="City" tabindex="0" onkeydown="this.textContent = 'Rome'">Bonn</b>
    <button>Save</button>\``)
  await page.click('b')
  browser.press('Down')
  await counts(2)
  await page.click('button')
  await counts(3)
  await clickButton(browser, 'Stop')
  await becomes(reviewed, [`Open ${host}/end`, 'Use "City"', 'Click "Save"'])
  await clickButton(browser, 'Discard')
})

test('Enter searches again where the page itself does that, also for a suggestion', async () => {
  const page = await beginRecording('/look')
  await page.click('input')
  browser.type('Bo')
  browser.press('Down', 'Return')
  await counts(3)
  await clickButton(browser, 'Stop')
  await saveAs('Look')
  await run('Look', {})
  await says('action: Skill "Look": done')
  await becomes(() => shop.requests, ['GET /look', 'GET /looked?Bob%20Stone'])
})
