import assert from 'node:assert/strict'
import { test } from 'node:test'
import { keptSteps } from '../../main/skills/keptSteps.ts'
import { isAskedFor, ofToday } from '../../main/skills/searchHits.ts'
import { withValues } from '../../main/skills/steps.ts'
import { areSame, fingerprint } from '../../main/skills/told.ts'
import type { Peers, SkillStep, StepTarget } from '../../messages/skills.ts'
import { withScript } from './scriptInPage.ts'

const SCRIPT = `
  import { corvDescribe } from './content/pageElements/describe.ts'
  import { canBeHit, isReplaced, noteText, peersOf, textsAbout } from './content/skills/hits.ts'
  import { findTarget } from './content/skills/locate.ts'
  import { describeRow } from './content/skills/rows.ts'
  import { replayedTexts } from './content/pageElements/surroundings.ts'
  globalThis.choose = (chosenFor, names, role) => {
    const mark = role ? \`role="\${role}"\` : 'style="cursor: pointer"'
    document.body.innerHTML = names.map(name => \`<li \${mark}>\${name}</li>\`).join('')
    return findTarget({ tag: 'li', ...(role && { role }), text: chosenFor, chosenFor })?.textContent
  }
  globalThis.isFound = (html, target) => {
    document.body.innerHTML = html
    return findTarget(target) !== undefined
  }
  globalThis.describeIn = html => {
    document.body.innerHTML = html
    const control = document.querySelector('[data-it]')
    return { ...corvDescribe(control), ...describeRow(control) }
  }
  globalThis.findIn = (html, target) => {
    document.body.innerHTML = html
    for (const field of document.querySelectorAll('input')) replayedTexts.set(field, field.value)
    const found = findTarget(target)
    return found ? (found.matches('[data-it]') ? 'right' : 'wrong') : 'none'
  }
  globalThis.isHit = (before, after) => {
    document.body.innerHTML = before
    noteText(document.querySelector('input'), new Set(document.querySelectorAll('a, button, input, label')))
    document.body.insertAdjacentHTML('beforeend', after)
    return canBeHit(document.querySelector('[data-it]'))
  }
  globalThis.peersIn = (before, now) => {
    const show = html => {
      document.body.innerHTML = html
      return document.querySelector('[data-it]')
    }
    const control = show(before)
    const target = { ...corvDescribe(control), ...describeRow(control) }
    const recorded = peersOf(control, target)
    const again = show(now)
    return [recorded, isReplaced(again, target) ? null : peersOf(again, target)]
  }
  globalThis.aboutIn = html => {
    document.body.innerHTML = html
    return textsAbout(document.querySelector('[data-it]'))
  }
  globalThis.replay = (before, after) => {
    const show = html => {
      document.body.innerHTML = \`<header><a href="/">Acme</a> <button>Ada</button></header><main>\${html}</main>\`
      return document.querySelector('[data-it]')
    }
    const control = show(before)
    const target = { ...corvDescribe(control), ...describeRow(control) }
    const wanted = show(after)
    const found = findTarget(target) ?? null
    return found === wanted ? 'right' : \`\${found ? 'wrong' : 'none'}: \${JSON.stringify(target)}\`
  }`

/** "[Stop]" is a button, and "[*Stop]" the one that is recorded, or that a replay must find. */
const page = (text: string) =>
  text.replace(/\[(\*?)([^\]]+)\]/g, (_, mark, name) => `<button${mark && ' data-it'}>${name}</button>`)

const list = (...rows: string[]) => `<ul>${rows.map(row => `<li>${row}`).join('')}</ul>`
const table = (...rows: string[]) =>
  `<table>${rows.map(row => `<tr><td>${row.replaceAll(' | ', '<td>')}`).join('')}</table>`
const grid = (...days: string[]) => table('Mon | Tue | Wed', days.join(' | '))
const picker = (month: string, mark: string, state = '') =>
  `<div class="picker" ${state}><div>[${month}][»]</div><p><i>Mon</i><i>Tue</i></p><p>[14][${mark}15]</p></div>`
const select = (chosen: string, ...all: string[]) =>
  `<select>${all.map(each => `<option ${each === chosen ? 'selected' : ''}>${each}`).join('')}</select>`
const tabs = (chosen: string, ...all: string[]) =>
  `<div role="tablist">${all.map(each => `<button role="tab" aria-selected="${each === chosen}">${each}</button>`).join('')}</div>`
const choice = (chosen: string, ...all: string[]) =>
  `<div>${all.map(each => `<button role="radio" aria-checked="${each === chosen}">${each}</button>`).join('')}</div>`
const order = (title: string) =>
  `${title}${'<p>Tea</p>'.repeat(12)}<section><h3>Actions</h3><div>[Print][*Cancel order]</div></section>`
const pane = (title: string) =>
  `<div class="pane"><div class="title">${title}</div><p>Hi!</p>[*Archive]</div>`

const people = (...names: string[]) =>
  `<div hidden>${names.map(each => `<div role="menuitemcheckbox">${each}</div>`).join('')}</div>`
const tree = (...rows: string[]) =>
  rows.map(row => `<div role="treeitem" aria-level="${row[0]}">${row.slice(2)}</div>`).join('')
const column = (title: string, count: number, ...cards: string[]) =>
  `<div class="column"><div><h2>${title}</h2> <i>${count}</i> [*Add card]</div>${list(...cards.map(each => `<a href="/${each}">${each}</a>`))}</div>`

/** Each with a link to its file. */
const files = (...rows: [name: string, address: string][]) =>
  list(...rows.map(([name, address]) => `${name} <a href="${address}">PDF</a>`))
const section = (title: string, number: number) =>
  `<div><h2>${title}</h2> <a href="/edit?section=${number}">edit</a></div><p>About ${title}.</p>`

const photo = (name: string, mark = '') =>
  `<div class="photo" style="background-image: url(/${name}.jpg)">[${mark}Delete]</div>`
const halves = (names: string[], ...buttons: string[]) =>
  `<div style="display: flex">${table(...names)}${table(...buttons)}</div>`
const headed = (title: string, ...rows: string[]) =>
  table(...rows).replace('<table>', `<table><thead><tr><th colspan="2">${title}<tbody>`)

const task = (text: string) => `<article><b>Refund</b><p>${text}</p>[*Take]</article>`
const beside = (recorded: string, same: string, other: string): Record<string, [string, ...string[]]> => ({
  [`beside "${recorded}"`]: [task(recorded), task(same), task(other).replace('*', '')],
})

/** A page, and the same page on other days. Where that has no "*", the agent must go on. */
const CASES: Record<string, [recorded: string, ...later: string[]]> = {
  'in another order, with other prices, dates and counts': [
    table('Cup | 5 € | 3 left | [*Add]', 'Pot | 9 € | Dec 30 | [Add]'),
    table('Pan | 7 € | 1 left | [Add]', 'Pot | 8 € | Dec 31 | [Add]', 'Cup | 6 € | 2 left | [*Add]'),
    table('Pan | 5 € | 3 left | [Add]'),
  ],
  'a name on the second button, or in a field': [
    table('Running | [Logs] | [web] | [*Stop]', 'Running | [Logs] | [db] | [Stop]'),
    table('Running | [Logs] | [db] | [Stop]', 'Running | [Logs] | [web] | [*Stop]'),
    table('Running | [Logs] | [api] | [Stop]', 'Running | [Logs] | [db] | [Stop]'),
  ],
  'a state is no name': [
    table('Taken | 09:00 | ', 'Free | 14:00 | [*Book]'),
    table('Free | 09:00 | [Book]', 'Taken | 14:00 | '),
  ],
  ...beside('Hooli · 5 min ago', 'Hooli · 3d ago', 'Initech · 5 min ago'),
  ...beside('bo, 3 hours ago', 'bo, yesterday', 'eve, 3 hours ago'),
  ...beside('#318 opened 3 hours ago by bo', '#318 opened 2 days ago by bo', '#319 opened 3 hours ago by bo'),
  ...beside('Hooli, Wed, Dec 30, 2 notes', 'Hooli, Sat, Jan 2, 3 notes', 'Initech, Wed, Dec 30, 2 notes'),
  ...beside('500 g bag', '500 g bag', '250 g bag'),
  ...beside('room 12 on floor 2', 'room 12 on floor 2', 'room 13 on floor 2'),
  'a badge above the title': [
    list('<i>Sale</i><h3>Cup</h3>[*Add]', '<h3>Pot</h3>[Add]'),
    list('<i>New</i><h3>Pot</h3>[Add]', '<h3>Cup</h3>[*Add]'),
  ],
  'a name with a link, whatever else is said of the thing': [
    list('<a href="/vm/web">web</a> <i>10.0.0.7</i>[*Stop]', '<a href="/vm/db">db</a>[Stop]'),
    list('<a href="/vm/db">db</a>[Stop]', '<a href="/vm/web">web</a> <i>No address</i>[*Stop]'),
    list('<a href="/vm/db">db</a>[Stop]', '<a href="/vm/new">web</a> <i>10.0.0.8</i>[Stop]'),
  ],
  'photos without words': [
    `${photo('cat', '*')}${photo('dog')}`,
    `${photo('owl')}${photo('cat', '*')}${photo('dog')}`,
    `${photo('owl')}${photo('dog')}`,
  ],
  'a table whose first columns stay in sight': [
    halves(['Ada', 'Bo'], '[Remove]', '[*Remove]'),
    halves(['Al', 'Ada', 'Bo'], '[Remove]', '[Remove]', '[*Remove]'),
    halves(['Al', 'Ada'], '[Remove]', '[Remove]'),
  ],
  'plans in columns': [
    table('Basic | Plus', '[Choose] | [*Choose]'),
    table('Free | Basic | Plus', '[Choose] | [Choose] | [*Choose]'),
    table('Basic | Team', '[Choose] | [Choose]'),
  ],
  'tables with titles in their own heads': [
    headed('Staging', 'api | [*Deploy]') + headed('Production', 'api | '),
    headed('Staging', 'api | [*Deploy]') + headed('Production', 'api | [Deploy]'),
    headed('Staging', 'api | ') + headed('Production', 'api | [Deploy]'),
  ],
  'stars, as long as there are as many': ['<p>[★][★][*★]</p>', '<p>[★][★][*★]</p>', '<p>[★][★][★][★]</p>'],
  'a train by its time, whatever it costs': [
    list('<b>7:32</b> <i>€29</i>[*Select]', '<b>8:32</b> <i>€29</i>[Select]'),
    list('<b>7:32</b> <i>€39</i>[*Select]', '<b>8:32</b> <i>€19</i>[Select]'),
    list('<b>6:32</b> <i>€29</i>[Select]', '<b>8:32</b> <i>€29</i>[Select]'),
  ],
  'a count on another button of the row': [
    list('Fix login [Comments (1,204)] [*Done]', 'Typo [Comments (1)] [Done]'),
    list('Typo [Comments (1)] [Done]', 'Fix login [Comments (5)] [*Done]'),
  ],
  'the same name in two lists': [
    `<h2>Staging</h2>${table('api | [*Deploy]')}<h2>Production</h2>${table('api | ')}`,
    `<h2>Staging</h2>${table('api | [*Deploy]')}<h2>Production</h2>${table('api | [Deploy]')}`,
    `<h2>Staging</h2>${table('api | ')}<h2>Production</h2>${table('api | [Deploy]')}`,
  ],
  'lists under titles that are no headings': [
    `<div class="title">Staging</div>${table('api | [*Deploy]')}<div class="title">Production</div>${table('api | ')}`,
    `<div class="title">Staging</div>${table('api | [*Deploy]')}<div class="title">Production</div>${table('api | [Deploy]')}`,
    `<div class="title">Staging</div>${table('api | ')}<div class="title">Production</div>${table('api | [Deploy]')}`,
  ],
  'lists with the same heading, under others': [
    `<h2>Staging</h2><h3>Apps</h3>${list('api [*Deploy]')}<h2>Production</h2><h3>Apps</h3>${list('api')}`,
    `<h2>Staging</h2><h3>Apps</h3>${list('api')}<h2>Production</h2><h3>Apps</h3>${list('api [Deploy]')}`,
  ],
  'lists whose headings stand in a bar': [
    `<div class="bar"><h2>Staging</h2>[New]</div>${list('api [*Deploy]')}<div class="bar"><h2>Production</h2>[New]</div>${list('api')}`,
    `<div class="bar"><h2>Staging</h2>[New]</div>${list('api')}<div class="bar"><h2>Production</h2>[New]</div>${list('api [Deploy]')}`,
  ],
  'under the tab that was chosen': [
    `<h1>api</h1>${tabs('Staging', 'Staging', 'Production')}<p>2 commits behind</p>[*Deploy]`,
    `<h1>api</h1>${tabs('Staging', 'Staging', 'Production')}<p>4 commits behind</p>[*Deploy]`,
    `<h1>api</h1>${tabs('Production', 'Staging', 'Production')}<p>2 commits behind</p>[Deploy]`,
  ],
  'under the button that was chosen': [
    `${choice('Monthly', 'Monthly', 'Yearly')}<h2>Team</h2>[*Start]`,
    `${choice('Monthly', 'Monthly', 'Yearly')}<h2>Team</h2>[*Start]`,
    `${choice('Yearly', 'Monthly', 'Yearly')}<h2>Team</h2>[Start]`,
  ],
  'under what was chosen in a list': [
    `<h1>api</h1>${select('Staging', 'Staging', 'Production')}<p>2 commits behind</p>[*Deploy]`,
    `<h1>api</h1>${select('Staging', 'Staging', 'Production')}<p>4 commits behind</p>[*Deploy]`,
    `<h1>api</h1>${select('Production', 'Staging', 'Production')}<p>2 commits behind</p>[Deploy]`,
  ],
  'a tab, whichever is open': [
    `<h1>api</h1>${tabs('Logs', 'Logs', 'Builds').replace('>Builds', ' data-it>Builds')}`,
    `<h1>api</h1>${tabs('Builds', 'Logs', 'Builds').replace('>Builds', ' data-it>Builds')}`,
  ],
  'in a list that is sorted otherwise': [
    `<label>Sort by ${select('Name', 'Name', 'Newest')}</label>${list('Bo [*Greet]', 'Cy [Greet]')}`,
    `<label>Sort by ${select('Newest', 'Name', 'Newest')}</label>${list('Cy [Greet]', 'Bo [*Greet]')}`,
  ],
  "on the page of one of the user's shops": [
    '<div><button aria-haspopup="menu">Test shop ▾</button></div><div><h1>Settings</h1>[*Close shop]</div>',
    '<div><button aria-haspopup="menu">Test shop ▾</button></div><div><h1>Settings</h1>[*Close shop]</div>',
    '<div><button aria-haspopup="menu">Main shop ▾</button></div><div><h1>Settings</h1>[Close shop]</div>',
  ],
  'on the page of one of several children': [
    '<nav><a href="/mia" aria-current="page">Mia</a><a href="/tom">Tom</a></nav><h1>Today</h1>[*Report ill]',
    '<nav><a href="/mia">Mia</a><a href="/tom" aria-current="page">Tom</a></nav><h1>Today</h1>[Report ill]',
  ],
  'the only one on the page of an order': [
    order('<h1>Order #1001</h1>'),
    order('<h1>Order #1001</h1>'),
    order('<h1>Order #1002</h1>').replace('*', ''),
  ],
  'an order whose title is no heading': [
    order('<div class="title">Order #1001</div>'),
    order('<div class="title">Order #1001</div>'),
    order('<div class="title">Order #1002</div>').replace('*', ''),
  ],
  'buttons before the title that they stand beside': [
    '<div class="bar">[Print][*Cancel order]</div><div><h1>Order #1001</h1></div>',
    '<div class="bar">[Print][Cancel order]</div><div><h1>Order #1002</h1></div>',
  ],
  'a message beside the list of all': [
    `<div class="split">${list('<a href="/1">Hello</a>', '<a href="/2">Lunch</a>')}${pane('Hello')}</div>`,
    `<div class="split">${list('<a href="/3">New</a>', '<a href="/1">Hello</a>')}${pane('Hello')}</div>`,
    `<div class="split">${list('<a href="/3">New</a>', '<a href="/1">Hello</a>')}${pane('New').replace('*', '')}</div>`,
  ],
  'a message about a day': [
    pane('Lunch on Jan 5'),
    pane('Lunch on Jan 5'),
    pane('Party on Jan 5').replace('*', ''),
  ],
  'a message below its buttons': [
    '<div class="pane"><div>[Back][*Archive]</div><div><h2>Lunch</h2><p>Hi!</p></div></div>',
    '<div class="pane"><div>[Back][*Archive]</div><div><h2>Lunch</h2><p>Hi!</p><p>See you</p></div></div>',
    '<div class="pane"><div>[Back][Archive]</div><div><h2>Bill</h2><p>Hi!</p></div></div>',
  ],
  'a message below its buttons, whose subject is no heading': [
    '<div class="pane"><div>[Back][*Archive]</div><div class="subject">Lunch</div><p>Hi!</p></div>',
    '<div class="pane"><div>[Back][*Archive]</div><div class="subject">Lunch</div><p>Hi!</p><p>See you</p></div>',
    '<div class="pane"><div>[Back][Archive]</div><div class="subject">Bill</div><p>Hi!</p></div>',
  ],
  'whose page it is, above its title': [
    '<div>Test shop</div><h1>Settings</h1>[*Close shop]',
    '<div>Test shop</div><h1>Settings</h1>[*Close shop]',
    '<div>Main shop</div><h1>Settings</h1>[Close shop]',
  ],
  'a list of one of several servers': [
    `<p>test-db</p><h1>Backups</h1>${list('Nightly [*Restore]', 'Weekly [Restore]')}`,
    `<p>test-db</p><h1>Backups</h1>${list('Weekly [Restore]', 'Nightly [*Restore]')}`,
    `<p>main-db</p><h1>Backups</h1>${list('Nightly [Restore]', 'Weekly [Restore]')}`,
  ],
  "a notice above the page's title": [
    '<p>New: dark mode is here!</p><h1>Settings</h1>[*Close shop]',
    '<h1>Settings</h1>[*Close shop]',
    '<p>Maintenance on Sunday</p><h1>Settings</h1>[*Close shop]',
  ],
  'one of the pages of a form': [
    '<h1>Checkout</h1><p>Step 2 of 3</p>[*Continue]',
    '<h1>Checkout</h1><p>Step 2 of 3</p>[*Continue]',
    '<h1>Checkout</h1><p>Step 1 of 3</p>[Continue]',
  ],
  'a plan by its term': [
    list('<b>Basic</b> <i>12 months</i> [*Choose]', '<b>Plus</b> <i>12 months</i> [Choose]'),
    list('<b>Plus</b> <i>24 months</i> [Choose]', '<b>Basic</b> <i>12 months</i> [*Choose]'),
    list('<b>Basic</b> <i>24 months</i> [Choose]', '<b>Plus</b> <i>12 months</i> [Choose]'),
  ],
  'a time sheet, in another week': ['<h1>Week 53</h1>[*Submit]', '<h1>Week 1</h1>[*Submit]'],
  'in rows whose classes say their state': [
    '<div class="row bad">api [*Retry]</div><div class="row good">web</div>',
    '<div class="row good">db</div><div class="row bad">web [Retry]</div><div class="row bad">api [*Retry]</div>',
    '<div class="row good">api</div><div class="row bad">web [Retry]</div>',
  ],
  'what was the newest, told by its date or number alone': [
    list('<b>May 2027</b> [*Download]', '<b>April 2027</b> [Download]'),
    list('<b>May 2027</b> [*Download]', '<b>April 2027</b> [Download]'),
    list('<b>June 2027</b> [Download]', '<b>May 2027</b> [Download]', '<b>April 2027</b> [Download]'),
  ],
  'the newest, above a question with the same button': [
    `${list('Dec 30 [*Restore]', 'Dec 29 [Restore]')}<dialog><p>Sure?</p>[Restore]</dialog>`,
    `${list('Dec 30 [*Restore]', 'Dec 29 [Restore]')}<dialog><p>Sure?</p>[Restore]</dialog>`,
    `${list('Dec 31 [Restore]', 'Dec 30 [Restore]')}<dialog><p>Sure?</p>[Restore]</dialog>`,
  ],
  'a button with a menu, whatever is in it': [
    `<div><div>[*Reviewers]${people('al', 'bo')}<p>None yet</p></div><div>[Labels]<p>None yet</p></div></div>`,
    `<div><div>[*Reviewers]${people('cy', 'al')}<p>None yet</p></div><div>[Labels]<p>None yet</p></div></div>`,
  ],
  'a file that is in two folders of a tree': [
    tree('1 api', '2 index.ts [Lint]', '1 web', '2 app.ts', '2 index.ts [*Lint]'),
    tree('1 admin', '2 index.ts [Lint]', '1 api', '1 web', '2 index.ts [*Lint]'),
    tree('1 api', '2 index.ts [Lint]', '1 web', '2 app.ts'),
  ],
  'a state below the name of each': [
    '<dl><dt>api<dd>Running [Restart]<dt>web<dd>Running [*Restart]</dl>',
    '<dl><dt>api<dd>Running [Restart]<dt>web<dd>Stopped [*Restart]</dl>',
    '<dl><dt>api<dd>Running [Restart]<dt>db<dd>Running [Restart]</dl>',
  ],
  'buttons that are opened below a row': [
    '<table><tr><td>api<td>Running<tr><td colspan="2">[*Restart][Logs]<tr><td>web<td>Running</table>',
    '<table><tr><td>api<td>Stopped<tr><td colspan="2">[*Restart][Logs]<tr><td>web<td>Running</table>',
    '<table><tr><td>api<td>Running<tr><td>web<td>Running<tr><td colspan="2">[Restart][Logs]</table>',
  ],
  'what was the newest, told by a number behind a word': [
    list('Invoice 12 [*Download]', 'Invoice 11 [Download]'),
    list('Invoice 12 [*Download]', 'Invoice 11 [Download]'),
    list('Invoice 13 [Download]', 'Invoice 12 [Download]', 'Invoice 11 [Download]'),
  ],
  'a room that was the first': [
    list('Room 12 [*Book]', 'Room 14 [Book]'),
    list('Room 4 [Book]', 'Room 12 [*Book]', 'Room 14 [Book]'),
  ],
  'a column, whatever cards it has': [
    column('To do', 2, 'Fix login', 'Typo').replace('*', '') + column('Done', 1, 'Add tax'),
    column('To do', 1, 'Typo').replace('*', '') + column('Done', 2, 'Fix login', 'Add tax'),
    column('To do', 1, 'Add tax').replace('*', ''),
  ],
  'boxes with their names behind them': [
    '<input type="checkbox"> Milk<br><input type="checkbox" data-it> Bread',
    '<input type="checkbox"> Tea<br><input type="checkbox" data-it> Bread',
    '<input type="checkbox"> Milk<br><input type="checkbox"> Eggs',
  ],
  'the box for all rows': [
    `<input type="checkbox" aria-label="All" data-it> 1–2 of 62${table('<input type="checkbox"> | Hello')}`,
    `<input type="checkbox" aria-label="All" data-it> 1–3 of 63${table('<input type="checkbox"> | Lunch')}`,
  ],
  'a link by the number in its address': [
    list('<a href="/issues/300" data-it>Status</a> #300 by bo <a href="/issues/300">0 notes</a>'),
    list(
      '<a href="/issues/301">Status</a> #301 by al',
      '<a href="/issues/300" data-it>Status</a> Closed by al',
    ),
  ],
  'a link to the newest, whose address tells it': [
    files(['May 2027', '/doc/8812'], ['April 2027', '/doc/8410']).replace('<a', '<a data-it'),
    files(['June 2027', '/doc/9120'], ['May 2027', '/doc/8812'], ['April 2027', '/doc/8410']),
  ],
  'what was the newest, told by the link itself': [
    list('<a href="/b/412" data-it>Build #412</a>', '<a href="/b/411">Build #411</a>'),
    list('<a href="/b/412" data-it>Build #412</a>', '<a href="/b/411">Build #411</a>'),
    list('<a href="/b/413">Build #413</a>', '<a href="/b/412">Build #412</a>'),
  ],
  'a thing with a number in its name is not the newest': [
    list('<a href="/srv/web-2" data-it>web-2</a>', '<a href="/srv/web-1">web-1</a>'),
    list('<a href="/srv/web-3">web-3</a>', '<a href="/srv/web-2" data-it>web-2</a>'),
  ],
  'a link by its row, where the address holds a place': [
    section('Team', 1) + section('Plans', 2).replace('<a', '<a data-it'),
    section('Team', 1) + section('Trips', 2) + section('Plans', 3).replace('<a', '<a data-it'),
    section('Team', 1) + section('Trips', 2),
  ],
  "a form's button, whatever can be ticked there": [
    '<h1>New issue</h1><form><label><input type="checkbox">Bug</label>[*Create]</form>',
    '<h1>New issue</h1><form><label><input type="checkbox">Idea</label>[*Create]</form>',
  ],
  'a list below a greeting and a count': [
    `<h1>Good morning, Ada</h1><p>You have 3 new tasks</p>${list('Backup [*Done]', 'Mail [Done]')}`,
    `<h1>Good evening, Ada</h1><p>You have 2 new tasks</p>${list('Mail [Done]', 'Backup [*Done]')}`,
  ],
  'a day, by its month': [
    `<div class="picker"><div>[‹] Dec ’26 [›]</div>${grid('[14]', '[*15]')}</div>`,
    `<div class="picker"><div>[‹] Dec ’26 [›]</div>${grid('[14]', '[*15]')}</div>`,
    `<div class="picker"><div>[‹] Jan ’27 [›]</div>${grid('[14]', '[15]')}</div>`,
  ],
  'a day, by a month on a button': [
    `<div class="picker">[December 2026 ▾]${grid('[14]', '[*15]')}</div>`,
    `<div class="picker">[January 2027 ▾]${grid('[14]', '[15]')}</div>`,
  ],
  'a day, by a month on a button, beside the closed calendar of another field': [
    `${picker('December 2026', '*')}${picker('December 2026', '', 'hidden')}`,
    `${picker('December 2026', '*')}${picker('January 2027', '', 'hidden')}`,
    `${picker('January 2027', '')}${picker('January 2027', '', 'hidden')}`,
  ],
  'a day, by a month in a field': [
    `<div class="picker"><input value="December 2026">${grid('[14]', '[*15]')}</div>`,
    `<div class="picker"><input value="December 2026">${grid('[14]', '[*15]')}</div>`,
    `<div class="picker"><input value="January 2027">${grid('[14]', '[15]')}</div>`,
  ],
  'a day, whatever stands above its calendar': [
    `<p>21 days left</p><p>Wed, Dec 30</p><div class="picker">[‹]<b>December 2026</b>${grid('[14]', '[*15]')}</div>`,
    `<p>20 days left</p><p>Thu, Dec 31</p><div class="picker">[‹]<b>December 2026</b>${grid('[14]', '[*15]')}</div>`,
  ],
  'a day, by a month in a list of numbers': [
    `<div class="picker">${select('12', '12', '1')}${grid('[14]', '[*15]')}</div>`,
    `<div class="picker">${select('12', '12', '1')}${grid('[14]', '[*15]')}</div>`,
    `<div class="picker">${select('1', '12', '1')}${grid('[14]', '[15]')}</div>`,
  ],
  'a day in a strip': [
    '[<b>Wed</b> <i>30</i>][*<b>Thu</b> <i>31</i>]',
    '[*<b>Thu</b> <i>31</i>][<b>Fri</b> <i>1</i>]',
    '[<b>Wed</b> <i>6</i>][<b>Thu</b> <i>7</i>]',
  ],
  'a day that is there twice': [
    `<b>December 2026</b>${table('[30] | [1] | [2]', '[28] | [29] | [*30]')}`,
    `<b>December 2026</b>${table('[30] | [1] | [2]', '[28] | [29] | [*30]')}`,
    `<b>June 2027</b>${table('[30] | [1] | [2]', '[28] | [29] | [30]')}`,
  ],
  'a time, on its day only': [
    list('<b>Dr. Lang</b><p>Tue, 5 Jan</p>[9:20]', '<b>Dr. Weber</b><p>Mon, 4 Jan</p>[*9:20][9:40]'),
    list('<b>Dr. Weber</b><p>Mon, 4 Jan</p>[8:00][*9:20]', '<b>Dr. Lang</b><p>Tue, 5 Jan</p>[9:20]'),
    list('<b>Dr. Lang</b><p>Tue, 6 Jul</p>[9:20]', '<b>Dr. Weber</b><p>Wed, 7 Jul</p>[9:20][9:40]'),
  ],
  'a name that is the button itself': [
    table('[*Printer is jammed] | 2 hours ago', '[No paper left] | Today', '[New laptop] | Dec 30'),
    table('[VPN is down] | Today', '[*Printer is jammed] | yesterday', '[New laptop] | Dec 30'),
    table('[Printer is jammed] | Today', '[Printer is jammed] | yesterday'),
  ],
  'a button that only says what can be done by now': [
    table('[*Restart] | Dec 30', '[Stop] | Dec 31'),
    table('[Stop] | Jan 2', '[Restart] | Jan 3'),
  ],
  'things without an element around each': [
    '<h3>Pot</h3><p>5 €</p>[Add]<h3>Cup</h3><p>5 €</p>[*Add]',
    '<h3>Cup</h3><p>6 €</p>[*Add]<h3>Pan</h3><p>5 €</p>[Add]',
    '<h3>Lid</h3><p>5 €</p>[Add]<h3>Pan</h3><p>5 €</p>[Add]',
  ],
}

test('on other days, a recorded control is found in its own row, and no other is taken for it', () =>
  withScript(SCRIPT, async evaluate => {
    const faults: string[] = []
    for (const [name, [recorded, ...later]] of Object.entries(CASES))
      for (const [day, now] of later.entries()) {
        const pages = [recorded, now].map(text => JSON.stringify(page(text)))
        const result = await evaluate<string>(`replay(${pages})`)
        if (result !== 'right') faults.push(`${name}, day ${day + 1}: ${result}`)
      }
    assert.deepEqual(faults, [])
  }))

test('the button of a text is none of what that may have found', () =>
  withScript(SCRIPT, async evaluate => {
    const form = (...parts: string[]) => `<form><input>${parts.join('')}</form>`
    const box = (name: string, mark = '') => `<label ${mark}><input type="radio">${name}</label>`
    const cases: [before: string, isHit: boolean, after?: string][] = [
      [form('[*Show][Clear][Export]'), false],
      ['<input>[*Show][Clear][Export]', false],
      [form(box('Shops', 'data-it') + box('People') + box('Places')), false],
      [form(list('[*Show]')), false],
      [form(), true, '<a href="/ann" data-it>Ann</a>'],
      [form(), true, box('Ann', 'data-it')],
      ['<input><div>[*Ann][Bob][Cy]</div>', true],
      [form(table('Ann | [*Open]', 'Bob | [Open]', 'Cy | [Open]')), true],
      ['<h1>Orders</h1><div><input></div><div>[*Show]</div><p>None yet</p>', false],
      // The only row that a search has left, and a customer beside it.
      [`<input>${list('Ann [*Open]')}`, true],
      ['<input><div><p>Ann</p>[*Lock]</div>', true],
    ]
    for (const [before, isHit, after = ''] of cases)
      assert.equal(
        await evaluate(`isHit(${JSON.stringify(page(before))}, ${JSON.stringify(after)})`),
        isHit,
        before + after,
      )
  }))

test('a thing that a search has found is told from what the page has for every search', () =>
  withScript(SCRIPT, async evaluate => {
    const link = (name: string, mark = '') => `<a href="/${name}" ${mark}>${name}</a>`
    const box = (name: string, mark = '') => `<label><input type="radio" ${mark}>${name}</label>`
    const results = (...rows: string[]) => `<h1>People</h1><input>${table(...rows)}`
    const recent = '<h2>Seen last</h2>'
    const cases: [before: string, now: string, isSame: boolean][] = [
      [results('Ann | [*Open]'), results('Bob | [Open]') + recent + table('Ann | [*Open]'), false],
      [results('Ann | [*Open]'), results() + recent + table('Ann | [*Open]'), false],
      [results('Ann | [*Open]'), results('Ann | [*Open]', 'Bob | [Open]', 'Cy | [Open]'), false],
      [`<div>${link('Ann', 'data-it')}</div>`, `<div>${link('Bob')}${link('Ann', 'data-it')}</div>`, false],
      [
        '<ul><li class="hit">[*Ann]<li>[Bob]<li>[Cy]<li>[Di]<li>[Ed]</ul>',
        '<ul><li>[*Ann]<li class="hit">[Bob]<li>[Cy]<li>[Di]<li>[Ed]</ul>',
        false,
      ],
      [`${results('Ann | 2')}[*Export]`, `${results('Bob | 7', 'Cy | 9')}[*Export]`, true],
      ['<div><p>Ann</p>[*Lock]</div>', '<div>Owes 9 €</div><div><p>Bob</p>[*Lock]</div>', true],
      [list('[1 h]', '[*24 h]', '[7 d]'), list('[1 h]', '[*24 h]', '[7 d]'), true],
      [list('[Ann]', '[*Bob]', '[Cy]'), list('[Ann]', '[*Bob]', '[Cy]', '[Di]'), true],
      [list('[Ann]', '[*Bob]', '[Cy]'), list('[Cy]', '[*Bob]', '[Ann]'), false],
      [list('[*Ann]'), `<p>No match. Seen last:</p>${list('[*Ann]')}`, false],
      [list('[*Ann]'), `<p>We can’t find that customer. Seen last:</p>${list('[*Ann]')}`, false],
      [
        `<div>${link('Home')}${link('Ann', 'data-it')}</div>`,
        `<div>News</div><div>${link('Home')}${link('Ann', 'data-it')}</div>`,
        true,
      ],
      [`<div>${box('Ann', 'data-it')}</div>`, `<div>${box('Bob')}${box('Ann', 'data-it')}</div>`, false],
    ]
    for (const [before, now, isSame] of cases) {
      const pages = [before, now].map(html => JSON.stringify(page(html)))
      const [recorded, today] = await evaluate<[Peers, Peers | null]>(`peersIn(${pages})`)
      const traces = { ...recorded, names: recorded.names.map(fingerprint) }
      assert.equal(today !== null && areSame(traces, today), isSame, `${before} ${now}`)
    }
  }))

test('what a search has found is known where the page names it, and not by what repeats the search', () =>
  withScript(SCRIPT, async evaluate => {
    const [ann, bob] = [
      ['3001', 'Ann', '89', '7701', 'ann@shop.test', 'eve@berg.test'],
      ['3002', 'Bob', '155', '7702', 'bob@shop.test', 'tim@stone.test'],
    ] as const
    type Found = typeof ann | typeof bob
    const mail = (address: string) => `<a href="mailto:${address}">${address}</a>`
    // What is asked for, and what must not be taken for it, by their places in a record.
    const cases: { by: number; not: number[]; show: (sought: string, found: Found) => string }[] = [
      {
        by: 0,
        not: [2, 3],
        show: (sought, [number, name, total, parcel]) =>
          `<p>Results for ${sought}</p><h2>${name}</h2><p>Total €${total} [*Refund]</p>
          <details><summary>More</summary><p>Order ${number}</p><p>Parcel ${parcel}</p></details>
          <script>"${sought}, ${name}"</script>`,
      },
      {
        by: 0,
        not: [2],
        show: (sought, [, name, total]) =>
          `<div class="card"><div>Results for “${sought}”</div><h5>${name}</h5><p>Total €${total}</p>[*Refund]</div>`,
      },
      {
        by: 0,
        not: [2],
        show: (sought, [, name, total]) =>
          `<h1>${name}</h1><p>Total €${total}</p><div><span>Search: ${sought}</span>[*Refund][Print]</div>`,
      },
      {
        by: 0,
        not: [2],
        show: (_sought, [number, name, total]) =>
          `<p>Orders › <b>${number}, ${name}</b></p><h1>Order ${number}</h1><p>Total €${total}</p>[*Refund]
          <p>Seen last: <a href="/o">${name}, ${number}</a></p>`,
      },
      {
        by: 0,
        not: [2],
        show: (sought, [, name, total]) =>
          table('Found for | Customer | Total', `${sought} | ${name} | €${total} | [*Refund]`),
      },
      {
        by: 4,
        not: [5],
        show: (sought, [, name, , , own, assistant]) =>
          `<div class="card"><div>Results for “${sought}”</div><h5>${name}</h5><p>${mail(own)}</p>
          <p>Assistant: ${mail(assistant)}</p>[*Delete]</div>`,
      },
      {
        by: 1,
        not: [],
        show: (_sought, [number, name, , parcel]) =>
          `<div><h2>Parcel ${parcel}</h2><p>${name}</p><label>State <select data-it><option>Open</select></label></div>
          ${number === ann[0] ? '' : '<p>1 note</p>'}`,
      },
    ]
    for (const { by, not, show } of cases) {
      const pageOf = (sought: string, found: Found) => JSON.stringify(page(show(sought, found)))
      const before = pageOf(ann[by]!, ann)
      const click = {
        ...{ t: 'click', el: await evaluate<StepTarget>(`describeIn(${before})`), news: 0 },
        about: await evaluate<string[][]>(`aboutIn(${before})`),
      }
      const search = { t: 'type', el: { tag: 'input', type: 'search' }, value: ann[by] }
      const [, kept] = keptSteps([search, click].map((step, index) => ({ step, askFor: ['Who'][index] })))
      for (const asked of [by, ...not]) {
        const now = pageOf(bob[asked]!, bob)
        const today = ofToday(kept!, { Who: bob[asked]! }) as SkillStep & { el: StepTarget }
        const isFound = await evaluate<string>(`findIn(${now}, ${JSON.stringify(today.el)})`)
        const about = await evaluate<string[][]>(`aboutIn(${now})`)
        const isHit = isFound === 'right' && isAskedFor(today, [], about, { Who: bob[asked]! })
        assert.equal(isHit, asked === by, `${now}: ${JSON.stringify(kept)}`)
      }
    }
  }))

test('what the task has made is known by any number, but is not one of several', () =>
  withScript(SCRIPT, async evaluate => {
    const order = (title: string) => page(`<section><h2>${title}</h2><p>Tea</p>[Place order]</section>`)
    const target = { tag: 'button', text: 'Place order', group: 'Order {number}', alone: 'yes' }
    for (const [html, isFound] of [
      [order('Order 502'), true],
      [order('Offer 502'), false],
      [order('Order 502') + order('Order 503'), false],
    ] as const)
      assert.equal(
        await evaluate(`isFound(${JSON.stringify(html)}, ${JSON.stringify(target)})`),
        isFound,
        html,
      )
  }))

test('a row whose name is asked at each run is known by that alone, unless it is one of several', () =>
  withScript(SCRIPT, async evaluate => {
    const [, row] = keptSteps([
      { step: { t: 'type', el: { tag: 'input' }, value: 'Anna Berg' }, askFor: 'Who' },
      {
        step: { t: 'click', el: { tag: 'button', text: 'Invite', row: 'Anna Berg\nOslo', up: '2' } },
        askFor: '',
      },
    ])
    const target = (withValues(row!, { Who: 'Ben Cole' }) as { el: StepTarget }).el
    const cases: [rows: string[], isFound: boolean][] = [
      [['Anna Berg | Oslo | [Invite]', 'Ben Cole | Bern | [Invite]'], true],
      [['Anna Berg | Oslo | [Invite]', 'Carla Dahl | Ben Cole | [Invite]'], false],
      [['Ben Cole | Oslo | [Invite]', 'Ben Cole | Bern | [Invite]'], false],
    ]
    for (const [rows, isFound] of cases)
      assert.equal(
        await evaluate(`isFound(${JSON.stringify(page(table(...rows)))}, ${JSON.stringify(target)})`),
        isFound,
        rows.join(),
      )
    const line = (text: string) => `<tr onclick="0"><td>${text.replaceAll(' | ', '<td>')}`
    const [, opened] = keptSteps([
      { step: { t: 'type', el: { tag: 'input' }, value: '#1041' }, askFor: 'Order' },
      { step: { t: 'click', el: { tag: 'tr', text: '#1041 Anna Berg Paid' } }, askFor: '' },
    ])
    const { el: order } = withValues(opened!, { Order: '#104' }) as { el: StepTarget }
    for (const [rows, isFound] of [
      [['#1044 | Bob Stone | Open', '#104 | Cy Lund | Paid'], true],
      [['#1044 | Bob Stone | Open'], false],
      [['#1044 | Bob Stone | As #104'], false],
    ] as const)
      assert.equal(
        await evaluate(
          `isFound(${JSON.stringify(`<table>${rows.map(line).join('')}`)}, ${JSON.stringify(order)})`,
        ),
        isFound,
        rows.join(),
      )
    // Of Anna's two orders the one was chosen, and Ben has others.
    const [then, now] = [
      table('Anna Berg | Cup | [*Refund]', 'Anna Berg | Pot | [Refund]'),
      table('Ben Cole | Desk | [*Refund]'),
    ].map(each => JSON.stringify(page(each)))
    assert.match(await evaluate(`replay(${then}, ${now})`), /"shared":"yes"/)
  }))

test('a row that says what is asked at each run is known by that, or else by all that it was known by', () =>
  withScript(SCRIPT, async evaluate => {
    const link = (number: number, mark = '') => `<a href="/i/${number}" ${mark}>INV-${number}</a>`
    const bills = (...marks: string[]) =>
      table(
        `INV-7700 | December 2026 | €19.90 | [${marks[0]}Attach]`,
        `INV-7699 | November 2026 | €24.50 | [${marks[1]}Attach]`,
        `INV-7698 | October 2026 | €19.90 | [${marks[2]}Attach]`,
      )
    const monthly = (part: string, wanted: string) =>
      ['June 2026', 'May 2026', 'April 2026']
        .map(month => part.replace('Month', month).replace('[', month === wanted ? '[*' : '['))
        .join('')
    const head = '<tr><th>Name<th>City'
    // As links, as buttons, and as whole rows.
    const namesakes = [
      (name: string, city: string, mark: string) =>
        `<tr><td><a href="/people/${city}" ${mark}>${name}</a><td>${city}`,
      (name: string, city: string, mark: string) => `<tr><td><button ${mark}>${name}</button><td>${city}`,
      (name: string, city: string, mark: string) => `<tr onclick="0" ${mark}><td>${name}<td>${city}`,
    ].flatMap(row => {
      // "*" stands before the one who is meant.
      const found = (...people: string[]) =>
        `<table>${head}${people.map(each => row(each.replace(/^\*| in .*/g, ''), each.replace(/.* in /, ''), each.startsWith('*') ? 'data-it' : '')).join('')}</table>`
      const one = found('*Bob Stone in Rome')
      const two = found('Anna Berg in Oslo', '*Anna Berg in Bern')
      return [
        ['Bob Stone', one, 'Di Day', found('*Di Day in Bonn')],
        ['Bob Stone', one, 'Anna Berg', found('Anna Berg in Oslo', 'Anna Berg in Bern')],
        ['Anna Berg', two, 'Anna Berg', found('*Anna Berg in Bern', 'Anna Berg in Oslo')],
        ['Anna Berg', two, 'anna berg', found('Anna Berg in Oslo')],
        ['Anna Berg', two, 'Di Day', found('*Di Day in Bonn')],
      ] as [string, string, string, string][]
    })
    // As it stands behind the name in a suggestion.
    const suggested = ['<small>City</small>', '· City', '(City)'].flatMap(end => {
      const option = (name: string, city: string, mark = '') =>
        `<div role="option" ${mark}>${name} ${end.replace('City', city)}</div>`
      const oslo = option('Anna Berg', 'Oslo')
      const bern = option('Anna Berg', 'Bern', 'data-it')
      return [
        ['Anna Berg', oslo + bern, 'Anna Berg', bern + oslo],
        ['Anna Berg', oslo + bern, 'Anna Berg', oslo],
        ['Anna Berg', oslo + bern, 'Di Day', option('Di Day', 'Bonn', 'data-it')],
      ] as [string, string, string, string][]
    })
    const cases: [typed: string, recorded: string, asked: string, now: string][] = [
      ...namesakes,
      ...suggested,
      ...['<a href="/people/No" data-it>Name</a> | Mail | No', 'Name | Mail | No | [*Edit]'].map(
        (row): [string, string, string, string] => {
          const of = (name: string, mail: string, no: string) =>
            table(row.replace('Name', name).replace('Mail', mail).replaceAll('No', no))
          const anna = of('Anna Berg', 'anna.berg@firma.test', '511')
          return ['Anna Berg', anna, 'Di Day', of('Di Day', 'di.day@firma.test', '512')]
        },
      ),
      ...['<div data-it>Ann Lee</div>', '<div>Ann Lee</div><div>Ann Lee</div>'].map(
        (now): [string, string, string, string] => [
          'Bob Stone',
          '<div data-it>Bob Stone</div>',
          'Ann Lee',
          now,
        ],
      ),
      ['December 2026', bills('*', '', ''), 'November 2026', bills('', '*', '')],
      ['December 2026', bills('*', '', ''), 'December 2026', bills('*', '', '')],
      ['December 2026', bills('*', '', ''), 'May 2020', bills('', '', '')],
      ['24.50', bills('', '*', ''), '19.90', bills('', '', '')],
      [
        'May 2026',
        list('[Hooli] <b>May 2026</b> [*Attach]', '[Acme] <b>June 2026</b> [Attach]'),
        'June 2026',
        list('[Hooli] <b>June 2026</b> [*Attach]', '[Acme] <b>May 2026</b> [Attach]'),
      ],
      [
        'December 2026',
        list('INV-7700 <b>December 2026</b> [*PDF]'),
        'May 2026',
        list('INV-7693 <b>May 2026</b> [*PDF]'),
      ],
      [
        '2026-12-24',
        table('INV-7700 | Dec 24, 2026 | [*Pay]', 'INV-7699 | Dec 11, 2026 | [Pay]'),
        '2026-12-11',
        table('INV-7700 | Dec 24, 2026 | [Pay]', 'INV-7699 | Dec 11, 2026 | [Pay]'),
      ],
      [
        'May 2026',
        `<label>Period <input></label>${table('Hooli | May 2026 | [*Attach]', 'Hooli | June 2026 | [Attach]')}`,
        'June 2026',
        `<label>Period <input value="June 2026"></label>${table('Hooli | May 2026 | [Attach]', 'Hooli | June 2026 | [*Attach]')}`,
      ],
      ...[table, list].map((show): [string, string, string, string] => [
        '3001',
        show('2026-12-24 | 3001 | 9001 [*Cancel]', '2026-12-23 | 3002 | 9002 [Cancel]'),
        '2998',
        show('2026-12-23 | 3002 | 9002 [Cancel]', '2026-12-20 | 3003 | 2998 [Cancel]'),
      ]),
      ...[
        '<h3>Month</h3><ul><li>Phone [Attach]</ul>',
        '<section><h3>Month</h3><p>Phone</p>[Attach]</section>',
        '<h3>Month</h3><p>Phone</p>[Attach]',
        '<h3>Month</h3>[Attach]',
      ].flatMap(part =>
        ['May 2026', 'April 2026', 'May 2019'].map((asked): [string, string, string, string] => [
          'May 2026',
          monthly(part, 'May 2026'),
          asked,
          monthly(part, asked),
        ]),
      ),
      ['2026-12-24', '<h2>Dec 24</h2>[*Send]', '2026-12-29', '<h2>Dec 27</h2>[*Send]'],
      [
        'May 2026',
        `<h3>May 2026</h3>${list('Phone INV-2 [*Attach]')}<h3>April 2026</h3>${list('Power INV-1 [Attach]')}`,
        'April 2026',
        `<h3>May 2026</h3>${list('Phone INV-2 [Attach]')}<h3>April 2026</h3>${list('Power INV-1 [Attach]')}`,
      ],
      [
        'March 2026',
        table('Anna Berg | March 2026 | [*Extend]', 'Bob Stone | April 2026 | [Extend]'),
        'April 2026',
        table('Anna Berg | March 2026 | [Extend]', 'Bob Stone | April 2026 | [Extend]'),
      ],
      [
        '1042',
        table('Invoice 1042 | Cy Lund | [*Pay]', 'Invoice 1043 | Di Day | [Pay]'),
        '1043',
        table('Invoice 1042 | Cy Lund | [Pay]', 'Invoice 1043 | Di Day | [*Pay]'),
      ],
      [
        '1042',
        table(`${link(1042, 'data-it')} | Cy Lund`, `${link(1043)} | Di Day`),
        '1043',
        table(`${link(1042)} | Cy Lund`, `${link(1043, 'data-it')} | Di Day`),
      ],
      // The only hit, by its title.
      ...[
        'T-311 | <a href="/t/311" data-it>Printer is jammed</a> | Bob Stone',
        'T-311 | <a href="/t/311/close">Close</a> | Bob Stone',
        'T-3110 | <a href="/t/3110">VPN is down</a> | Di Day',
      ].map((now): [string, string, string, string] => [
        'T-312',
        table('T-312 | <a href="/t/312" data-it>New laptop</a> | Cy Lund'),
        'T-311',
        table(now),
      ]),
      ...[
        ['Ann | ann@shop.test | Bonn | [*Reset]'],
        ['Ann | joann@shop.test | Bonn | [Reset]'],
        ['Ann | eve@shop.test | ann@shop.test | [Reset]'],
        ['Ann | ann@shop.test | Bonn | [Reset]', 'Eve | ann@shop.test | Rome | [Reset]'],
      ].map((now): [string, string, string, string] => [
        'bob@shop.test',
        table('Bob | bob@shop.test | Rome | [*Reset]', 'Ann | ann@shop.test | Bonn | [Reset]'),
        'ann@shop.test',
        table('Cy | cy@shop.test | Oslo | [Reset]', ...now),
      ]),
      [
        'bob@shop.test',
        table('Pro | bob@shop.test | [*Cancel]', 'Basic | bob@shop.test | [Cancel]'),
        'ann@shop.test',
        table('Pro | cy@shop.test | [Cancel]', 'Basic | ann@shop.test | [Cancel]'),
      ],
      [
        '250',
        table('Ann | [*Pay 250]', 'Bob | [Pay 300]'),
        '300',
        table('Ann | [Pay 250]', 'Bob | [Pay 300]'),
      ],
    ]
    for (const [typed, recorded, asked, now] of cases) {
      const el = await evaluate<StepTarget>(`describeIn(${JSON.stringify(page(recorded))})`)
      const steps = [
        { t: 'type', el: { tag: 'input' }, value: typed },
        // A link leads to a page that has its name as a title.
        { t: 'click', el, endsAs: el.text },
      ]
      const [, click] = keptSteps(steps.map((step, index) => ({ step, askFor: ['Text'][index] })))
      const target = (ofToday(click!, { Text: asked }) as { el: StepTarget }).el
      assert.equal(
        await evaluate(`findIn(${JSON.stringify(page(now))}, ${JSON.stringify(target)})`),
        now.includes('[*') || now.includes('data-it') ? 'right' : 'none',
        `${asked} for ${typed} in ${recorded}`,
      )
    }
  }))

test("of today's suggestions only the one that can be meant is chosen", () =>
  withScript(SCRIPT, async evaluate => {
    const cases: [typed: string, names: string[], chosen?: string][] = [
      ['ben', ['Anna Bennett', 'Ben Carter, Sales'], 'Ben Carter, Sales'],
      ['ben', ['Ben Carter', 'Ben Day']],
      ['A-104', ['A-1041, Ann']],
      ['Dora', ['Remove Dora', 'Create "Dora"']],
      ['Bob Stone ', ['Bob Stonewall']],
      ['Bob Stone, ', ['Bob Stonewall', 'Bob Stone, Rome'], 'Bob Stone, Rome'],
      ['Bob Stone · ', ['Bob Stone-Lund · Bonn', '<b>Bob Stone</b> · Rome'], 'Bob Stone · Rome'],
      ['Bob Stone - ', ['Bob Stone-Lund - Bonn']],
      ['Nova 15 · ', ['Nova 15 Pro · €999', 'Nova 15 (used) · €99']],
      ['Nova 15 ', ['<mark>Nova 15</mark> Pro <small>€999</small>', '<mark>Nova 15</mark>-B']],
      ['Nova 15 ', ['Nova 15 Pro', 'Nova <b>15</b><small>€499</small>'], 'Nova 15€499'],
    ]
    for (const [typed, names, chosen] of cases)
      for (const role of ['option', ''])
        assert.equal(
          await evaluate(`choose(${JSON.stringify(typed)}, ${JSON.stringify(names)}, '${role}')`),
          chosen,
          `${typed} ${role}`,
        )
  }))
