import assert from 'node:assert/strict'
import { test } from 'node:test'
import { withScript } from './scriptInPage.ts'

const SCRIPT = `
  import { dialogsAt, readNewAlerts, readNewDialogs, shownNotices } from './content/skills/dialogs.ts'
  globalThis.clickThen = (before, after) => {
    document.body.innerHTML = before
    const atClick = dialogsAt(document.querySelector('[data-it]'))
    document.body.innerHTML = after
    const dialogs = readNewDialogs(atClick).map(({ answers, isQuestion, isBusy }) =>
      (isBusy ? 'works, ' : '') + (isQuestion ? 'asks ' : 'says ') + answers)
    return [...dialogs, ...readNewAlerts(atClick)]
  }
  globalThis.noticesIn = html => {
    document.body.innerHTML = html
    return shownNotices()
  }`

const button = (name: string) =>
  `<button ${name[0] === '*' ? 'data-it' : ''}>${name.replace('*', '')}</button>`
const part = (marks: string, style: string, text: string, buttons: string[]) =>
  `<div ${marks} style="position: fixed; ${style}">${text} ${buttons.map(button).join(' ')}</div>`
const dialog = (text: string, ...buttons: string[]) => part('role="dialog"', 'inset: 20%', text, buttons)
const plain = (text: string, ...buttons: string[]) => part('', 'inset: 20%', text, buttons)
const inCorner = (text: string, ...buttons: string[]) =>
  part('role="dialog"', 'right: 0; bottom: 0', text, buttons)
const shade = part('', 'inset: 0', '', [])
const header = part('', 'inset: 0 0 auto; z-index: 1', 'Trains', ['Home', 'Seats'])
const toast = (text: string, ...buttons: string[]) => part('role="alert"', 'inset: 0 0 auto', text, buttons)
const live = (list: string) =>
  `<div aria-live="polite"><ol style="position: fixed; bottom: 0">${list}</ol></div>`
const tour = inCorner('Do you know our tour?', 'Begin', 'Not now')
const page = (...parts: string[]) =>
  `<h1>Train to Bonn</h1><p>Seat 12 ${button('*Book')}</p>${parts.join('')}`

/** The page before the last click of a replay and after it, and what is to be told of it. */
const CASES: Record<string, [before: string, after: string, ...news: string[]]> = {
  'a question': [page(), page(dialog('Sure?', 'Yes', 'No')), 'asks Yes|No'],
  'a question that is not marked as one': [page(), page(plain('Sure?', 'Yes', 'No')), 'asks Yes|No'],
  'a question in a sheet at the edge of a shaded page': [
    page(),
    page(shade, part('', 'inset: auto 0 0', 'Sure?', ['Yes', 'No'])),
    'asks Yes|No',
  ],
  'a bar at the edge of the page': [page(), page(part('', 'inset: auto 0 0', 'Trains', ['Home', 'Seats']))],
  'the dialog of the click still works': [
    page(dialog('Seat 12', '*Book')).replace('data-it', ''),
    page(dialog('Seat 12 <p>Booking…</p>', 'Cancel')),
    'works, says Cancel',
  ],
  'a dialog that still works, and can be left': [
    page(),
    page(dialog('<p>Booking seat 12…</p>', 'Stop it', 'Go on in the background')),
    'works, asks Stop it|Go on in the background',
  ],
  'a question about "Trip to Bo…"': [
    page(),
    page(dialog('<p>Delete Trip to Bo…</p>', 'Delete', 'Keep')),
    'asks Delete|Keep',
  ],
  'a note': [page(), page(dialog('Seat 12 is yours.', 'OK')), 'says OK'],
  'a refusal in a toast': [
    page(toast('Two seats left.')),
    page(toast('Two seats left.'), toast('<br><br>Seat 12 is taken.', 'Try again', 'Hide')),
    'Seat 12 is taken. Try again Hide',
  ],
  'a refusal below what is seen of the page': [
    page(),
    page('<p style="height: 3000px"></p><p role="alert">Seat 12 is taken.</p>'),
    'Seat 12 is taken.',
  ],
  'a refusal in a list of toasts, and a cart with one more': [
    page(live('<li>Your cart: 2 seats')),
    page(live('<li>Your cart: 3 seats<li>Seat 12 is taken.')),
    'Seat 12 is taken.',
  ],
  'a refusal in the result of a form': [
    page('<output></output>'),
    page('<output>Could not book seat 12.</output>'),
    'Could not book seat 12.',
  ],
  'a question in a frame': [
    page(),
    page(dialog('<iframe></iframe>', 'Close')),
    'asks something in a frame|Close',
  ],
  'a refusal at the end of a long dialog': [
    page(dialog('Seat 12', '*Book')).replace('data-it', ''),
    page(
      dialog(`${'<p>Seat in the quiet part of the train</p>'.repeat(9)}<p role="alert">Sold out</p>`, 'Book'),
    ),
    'says Book',
    'Sold out',
  ],
  'another price in the dialog of the click': [
    page(dialog('Seat for €14?', '*Book', '×')).replace('data-it', ''),
    page(dialog('Seat for €38?', 'Book', '×')),
    'asks Book',
  ],
  'the dialog of the click has faded': [
    page(dialog('Seat for €14?', '*Book', '×')).replace('data-it', ''),
    page(dialog('Seat for €14?', 'Book', '×').replace('inset', 'opacity: 0; inset')),
  ],
  'an offer that was there before': [page(tour), page(tour)],
  'what can be undone': [page(), page(inCorner('Booked.', 'Undo', 'Show'))],
  'a banner about cookies': [page(), page(dialog('We use cookies.', 'Accept', 'Settings'))],
  'a question about cookies': [
    page(),
    page(dialog('Remove the cookies of 3 colleagues?', 'Remove', 'Cancel')),
    'asks Remove|Cancel',
  ],
  'a cart with a field': [
    page(),
    page(part('role="dialog"', 'inset: 0 0 0 60%', 'Sold out. <input>', ['Apply', 'Check out'])),
    'asks Apply|Check out',
  ],
  'somebody offers to chat': [
    page(),
    page(inCorner('How can we help? <textarea></textarea>', 'Send', 'Later')),
  ],
  'the header of a page that is shaded while it loads': [page(header), page(header, shade)],
  'a question that says more than the app below its shade': [
    part('', 'inset: 0', 'Seat 12', ['*Book']),
    part('', 'inset: 0', 'Seat 12', ['Book']) + shade + plain('It is taken. Wait for it?', 'Yes', 'No'),
    'asks Yes|No',
  ],
  'an app that fills the window': [plain('Call Bo', '*Archive', 'New'), plain('All done', 'Archive', 'New')],
}

test('after the last click only what the page asks because of it is told', () =>
  withScript(SCRIPT, async evaluate => {
    const told: Record<string, string[]> = {}
    for (const [name, pages] of Object.entries(CASES))
      told[name] = await evaluate(`clickThen(${pages.slice(0, 2).map(text => JSON.stringify(text))})`)
    const expected = Object.entries(CASES).map(([name, [, , ...news]]) => [name, news])
    assert.deepEqual(told, Object.fromEntries(expected))
    // By these, a skill knows that its last step has worked.
    const notices =
      '<p role="status">Sent</p><output>Saved</output><div aria-live="polite"><p>Booked</p></div>'
    const others = `<p>Trains</p><div aria-live="off">Our offers</div><main aria-live="polite">${'Bonn '.repeat(50)}</main>`
    assert.deepEqual(await evaluate(`noticesIn(${JSON.stringify(page(notices, others))})`), [
      'Sent',
      'Saved',
      'Booked',
    ])
  }))
