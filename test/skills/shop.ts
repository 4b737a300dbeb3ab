import { type LocalServer, serve } from '../support/modelPlan.ts'

export interface Shop extends LocalServer {
  /** What it was sent, such as "POST /order size=L". */
  requests: string[]
  /**
   * "renamed": other ids, another order of rows and choices, and what the user ticks or opens is so already. "sold out":
   * also without the cup's button. "unwrapped": also without the gift wrap.
   */
  layout: 'first' | 'renamed' | 'sold out' | 'unwrapped'
  /** Answers for this path wait until the result is called. */
  hold(path: string): () => void
}

const STYLE =
  '<style>body { font: 16px sans-serif } label, button, select, [contenteditable] { display: block; margin: 6px }</style>'

function pages(layout: Shop['layout']): Record<string, string> {
  const id = (name: string) => `id="${layout === 'first' ? name : `new-${name}`}"`
  const inOrder = (parts: string[]) => (layout === 'first' ? parts : [...parts.slice(1), parts[0]]).join('')
  const delivery = (name: string) =>
    `<label><input type="radio" name="delivery" value="${name}">${name}</label>`
  const gift = `<input type="checkbox" name="gift" ${id('gift')} ${layout === 'first' ? '' : 'checked'}><label for=${id('gift').slice(3)}>Gift wrap</label>`
  const row = (name: string) =>
    `<li>${name} ${layout === 'sold out' && name === 'cup' ? 'Sold out' : `<button type="button" onclick="fetch('/add?${name}')">Add</button>`}`
  // A "new" password is filled only on request.
  const club = `<form action="/order" method="post"><input name="user" placeholder="User">
    <input type="password" name="secret" id="pass" autocomplete="new-password">
    <label><input type="checkbox" name="stay" hidden><span role="switch">Stay</span></label><button>Sign in</button></form>`
  return {
    '/': `<form action="/search"><input name="q" ${id('q')} placeholder="Search"><button>Go</button></form>`,
    '/search': `<ul>${inOrder(['pot', 'cup', 'tray'].map(row))}</ul>
      <form action="/order" method="post" onsubmit="this.note.value = document.querySelector('[contenteditable]').innerText">
        <select name="size" ${id('size')} aria-label="Size"><option value="S">Small<option value="L">Large</select>
        <p>${layout === 'unwrapped' ? '' : gift}</p>
        <div>${inOrder(['Post', 'Courier', 'Pickup'].map(delivery))}</div>
        <label>Day <input type="date" name="day"></label>
        <label>Pieces <input type="range" name="pieces"></label>
        <select multiple name="extra" aria-label="Extras"><option>Milk<option>Lemon<option>Sugar</select>
        <div contenteditable aria-label="Note" style="border: 1px solid; min-height: 30px"></div>
        <input type="hidden" name="note"><button class="buy">Buy</button>
      </form>
      <label class="decoy"><input type="checkbox">Offers</label>
      <script>
        document.querySelector('.decoy').click()
        document.querySelector('select').dispatchEvent(new Event('change', { bubbles: true }))
      </script>`,
    '/order': 'Thank you',
    '/closed': '<p role="alert">We close at 6.</p><p role="alert">Not sent</p>',
    '/find': `<input aria-label="Number" onchange="document.querySelector('h1').innerText = 'Order ' + this.value"><h1></h1>
      <button onclick="fetch('/printed?' + document.querySelector('h1').innerText)">Print</button>`,
    '/people': `<input aria-label="Number"><table></table><h2>Seen last</h2>
      <table>${layout === 'first' ? '' : '<tr><td>Ann<td><button>Block</button>'}</table>
      <script>
        const found = document.querySelector('table')
        document.querySelector('input').oninput = ({ target }) => {
          const name = { 4711: 'Ann', 4712: 'Bob' }[target.value]
          found.innerHTML = name ? '<tr><td>' + name + '<td><button>Block</button>' : ''
        }
        onclick = ({ target }) => target.matches('button') && fetch('/blocked?' + target.closest('tr').cells[0].innerText)
      </script>`,
    '/desk': `<input aria-label="Mail"><h1></h1><p>Customer</p><section><h2>Cy</h2><button>Block</button></section>
      <script>
        const title = document.querySelector('h2')
        title.innerText = sessionStorage.last ?? 'Cy'
        document.querySelector('input').onchange = ({ target }) => {
          document.querySelector('h1').innerText = 'Search: ' + target.value
          title.innerText = sessionStorage.last = { 'ann@shop.test': 'Ann', 'bob@shop.test': 'Bob' }[target.value] ?? title.innerText
        }
        document.querySelector('button').onclick = () => fetch('/blocked?' + title.innerText)
      </script>`,
    '/clients': `<input aria-label="Mail"><h1>Search: cy@shop.test</h1><section><h2>Cy</h2><p>cy@shop.test</p><p>Bills: cy@bank.test</p><button>Block</button></section>
      <script>
        const [search, name, mail, bills] = document.querySelectorAll('h1, h2, p')
        document.querySelector('input').onchange = ({ target }) => {
          search.innerText = 'Search: ' + target.value
          const found = ['bob', 'joann', 'dora'].find(each => each.endsWith(target.value.split('@')[0]))
          if (found) [name.innerText, mail.innerText, bills.innerText] = [found, found + '@shop.test', 'Bills: ' + found + '@bank.test']
        }
        document.querySelector('button').onclick = () => fetch('/blocked?' + name.innerText)
      </script>`,
    '/join': `<form onsubmit="const isTaken = user.value === 'Ada'; told.textContent = isTaken ? 'Name is taken' : '';
        fetch('/joined?' + user.value); if (!isTaken) reset(); return false">
        <input name="user" aria-label="Name"><label><input type="checkbox" name="news">News</label><button>Join</button></form><p id="told"></p>`,
    '/feedback': `<input aria-label="Remark" onchange="fetch('/remark?' + this.value)">
      <input aria-label="Name"><button onclick="fetch('/sent')">Send</button>
      <button aria-expanded="${layout !== 'first'}" onpointerdown="ariaExpanded = ariaExpanded !== 'true'">More</button>
      <p><input aria-label="City" onchange="fetch('/city?' + this.value)"></p>
      <style>[aria-expanded="false"] + p { display: none }</style>`,
    '/account': `<form action="/pay" method="post"><input name="user" placeholder="User">
      <input type="password" name="secret">
      <button type="button" class="show" onclick="this.form.secret.type = 'text'">Show</button><button>Sign in</button></form>`,
    '/rename': `<form action="/order" method="post"><input name="user" value="ada">
      <label>Current password <input type="password" name="secret"></label><button>Sign in</button></form>`,
    '/staff': `<form><input name="login"><input type="password"><button>Sign in</button></form>
      <form action="/order" method="post"><input name="user"><input type="password" name="secret"><button>Add</button></form>`,
    '/club': club,
    '/late': `<template>${club}</template>
      <script>setTimeout(() => document.body.append(document.querySelector('template').content), 3000)</script>`,
    '/return': `<button onclick="if (confirm('Sure?')) location = '/feedback'">Return</button>
      <p onclick="fetch('/accepted')" style="position: fixed; inset: 0; margin: 0; background: #fffd">Cookies?</p>
      <script>setTimeout(() => document.querySelector('p').remove(), 3000)</script>`,
    '/news': `${layout === 'first' ? `<div style="position: fixed; bottom: 0">Cookies? <button id="ok" onclick="this.parentElement.remove()">OK</button></div>` : ''}
      <button id="send" onclick="sure.show()">Send</button><button id="end" onclick="fetch('/ended')">End</button>
      <p style="position: sticky; top: 0">Tea <button id="add" onclick="this.parentElement.remove()">Add</button></p>
      <dialog id="sure"><button id="close" onclick="sure.close(); fetch('/sent')">Close</button></dialog>`,
    '/notes': `<textarea aria-label="Notes">${layout === 'first' ? 'Tea' : 'Eggs'}</textarea>
      <button onclick="fetch('/saved?' + encodeURIComponent(this.previousElementSibling.value))">Save</button>
      <div contenteditable aria-label="Message" style="min-height: 30px"></div>
      <script>document.querySelector('div').onkeydown = event => {
        if (event.key !== 'Enter') return
        event.preventDefault()
        fetch('/said?' + event.target.innerText)
        event.target.innerText = ''
      }</script>`,
    '/letter': `<input aria-label="Day" onfocus="days.hidden = false">
      <p id="days" hidden style="position: absolute"><button onclick="days.hidden = true; document.querySelector('input').value = 'May 3'">3</button></p>
      <div contenteditable aria-label="Letter"><div><br></div><div><br></div><div>Ada</div></div>
      <button onclick="fetch('/sent?' + encodeURIComponent(document.querySelector('input').value + this.previousElementSibling.innerText))">Send</button>`,
    '/mail': `<div contenteditable aria-label="Mail" style="min-height: 30px"><div><br></div></div>
      <button onclick="fetch('/mailed?' + encodeURIComponent(this.previousElementSibling.innerText))">Send</button>
      <script>document.querySelector('div').onkeydown = event => {
        if (event.key !== 'Enter') return
        event.preventDefault()
        const line = document.createElement('div')
        line.append(document.createElement('br'))
        event.currentTarget.append(line)
        getSelection().collapse(line)
      }</script>`,
    '/list': `<div contenteditable aria-label="List" style="min-height: 30px"><div>Tea</div></div>
      <button onclick="fetch('/listed?' + encodeURIComponent(this.previousElementSibling.innerText))">Save</button>
      <script>document.querySelector('div').onbeforeinput = event => {
        event.preventDefault()
        for (const [index, text] of (event.data ?? '\\n').split('\\n').entries()) {
          if (index > 0) event.currentTarget.append(document.createElement('div'))
          event.currentTarget.lastChild.append(text)
        }
        getSelection().selectAllChildren(event.currentTarget)
        getSelection().collapseToEnd()
      }</script>`,
    '/plan': `<h1>Plans</h1><div contenteditable style="min-height: 30px"></div>
      <button onclick="fetch('/planned?' + encodeURIComponent(this.previousElementSibling.innerText))">Save</button>
      <script>document.querySelector('div').oninput = ({ currentTarget: editor }) => {
        if (!/^#\\s$/.test(editor.innerText)) return
        editor.innerHTML = '<h1><span>1</span>.&nbsp;</h1>'
        getSelection().selectAllChildren(editor.firstChild)
        getSelection().collapseToEnd()
      }</script>`,
    '/assign': `<form onsubmit="fetch('/assigned?' + new URLSearchParams(new FormData(this))); return false">
        <input name="who" role="combobox" aria-controls="names" aria-label="Who"><input name="note" aria-label="Note">
        <div id="names" role="listbox"><p id="bob" role="option" hidden>Bob Stone</p></div><button>Create</button></form>
      <script>{
        const take = () => { who.value = bob.textContent; bob.hidden = true }
        const who = document.querySelector('input')
        who.oninput = () => { bob.hidden = false; who.removeAttribute('aria-activedescendant') }
        who.onclick = who.oninput
        bob.onmousedown = event => { event.preventDefault(); take() }
        who.onkeydown = event => {
          if (event.key === 'ArrowDown') {
            bob.hidden = false
            bob.ariaSelected = 'true'
            who.setAttribute('aria-activedescendant', 'bob')
          }
          if (event.key !== 'Enter' || bob.hidden || !who.hasAttribute('aria-activedescendant')) return
          event.preventDefault()
          take()
        }
      }</script>`,
    '/visit': `<form onsubmit="fetch('/booked?' + new URLSearchParams(new FormData(this))); return false">
        <input type="hidden" name="keys"><label>Day <input name="day"></label><b>17</b><label>Room <input name="room"></label>
        <x-guest name="guest" label="Guest"></x-guest><x-meal name="meal">Lunch</x-meal><x-button>Book</x-button></form>
      <script>{
        const form = document.forms[0]
        customElements.define('x-guest', class extends HTMLElement {
          input = this.attachShadow({ mode: 'open' }).appendChild(document.createElement('input'))
          connectedCallback() { form.addEventListener('formdata', event => event.formData.append('guest', this.input.value)) }
        })
        customElements.define('x-meal', class extends HTMLElement {
          static formAssociated = true
          internals = this.attachInternals()
          connectedCallback() { this.addEventListener('click', () => this.internals.setFormValue('lunch')) }
        })
        customElements.define('x-button', class extends HTMLElement {
          connectedCallback() {
            this.attachShadow({ mode: 'open' }).innerHTML = '<button><slot></slot></button>'
            this.onclick = () => form.requestSubmit()
          }
        })
        form.room.onkeydown = () => form.keys.value++
        form.room.onfocus = () => {
          form.room.onfocus = null
          form.append(Object.assign(document.createElement('input'), { type: 'hidden', name: '${layout}', value: '1' }))
        }
        const choose = () => { form.day.value = '17' }
        document.querySelector('b').addEventListener('click', choose)
        if (${layout !== 'first'}) setTimeout(() => {
          choose()
          document.querySelector('x-guest').input.value = 'Ann'
          document.querySelector('x-meal').click()
        }, 5000)
      }</script>`,
    '/travel': `<form onsubmit="fetch('/booked?' + new URLSearchParams(new FormData(this))); return false">
        <input type="hidden" name="land"><input type="hidden" name="city">
        <p id="box" role="combobox" tabindex="0">Country</p>
        <div id="lands" role="listbox" hidden style="position: absolute"><p role="option">Spain</p><p role="option" id="france">France</p></div>
        <input id="search" aria-label="City"><button>Book</button></form>
      <ul id="cities" hidden style="position: absolute"><li>Bern</li><li id="bergen">Bergen</li></ul>
      <script>{
        const { land, city } = document.forms[0]
        box.onmousedown = () => { lands.hidden = false }
        lands.onmousedown = event => { land.value = event.target.textContent; lands.hidden = true }
        const take = () => { search.value = 'Bergen'; city.value = '7'; cities.hidden = true }
        search.oninput = () => { cities.hidden = false }
        search.onkeydown = event => {
          if (event.key === 'ArrowDown') search.value = 'Bergen'
          if (event.key !== 'Enter' || cities.hidden) return
          event.preventDefault()
          take()
        }
        cities.onmousedown = event => event.preventDefault()
        bergen.onclick = take
      }</script>`,
    '/expense': `<style>#kind { cursor: pointer; position: relative; transform: none; isolation: isolate }
        #kind input { position: absolute; z-index: -1; opacity: 0; width: 100% }</style>
      <div id="kind" tabindex="-1"><input role="combobox" aria-label="Kind" readonly><span>Select</span></div>
      <ul id="kinds" role="listbox" hidden style="position: absolute"><li role="option">Food<li role="option">Taxi</ul>
      <p style="margin-top: 90px"><button onclick="fetch('/spent?' + kind.innerText)">Save</button></p>
      <script>
        kind.onmouseenter = () => kind.classList.add('is-hovering')
        kind.onmouseleave = () => kind.classList.remove('is-hovering')
        kind.onclick = () => { kinds.hidden = !kinds.hidden; kind.firstChild.focus() }
        kinds.onclick = event => { kind.lastChild.innerText = event.target.innerText; kinds.hidden = true }
      </script>`,
    '/trip': `<form onsubmit="fetch('/packed?' + new URLSearchParams(new FormData(this))); return false">
        <input type="hidden" name="land"><input type="hidden" name="seat"><input type="hidden" name="gift">
        <p><i id="of">Country</i> <b id="land" role="combobox" aria-labelledby="of" tabindex="0">Any</b></p>
        <p><x-seat id="seat" role="combobox" tabindex="0">Seat</x-seat> <x-gift role="checkbox">Gift</x-gift></p>
        <p style="position: relative"><input id="day" name="day" aria-label="Day" readonly>
          <span id="days" tabindex="-1" hidden style="position: absolute; inset: 0; width: 200px; background: #fff">
            <i id="month">May</i> <u id="next" style="cursor: pointer"><svg width="20" height="10"><path d="M0 0L9 5L0 9"/></svg></u>
            <u id="third" style="cursor: pointer">3</u></span></p><button>Pack</button></form>
      <div id="lands" role="listbox" hidden><p role="option" tabindex="-1">Spain</p><p role="option" tabindex="-1">France</p></div>
      <div id="seats" role="listbox" hidden><p id="aisle" role="option">Aisle</p></div>
      <script>{
        const form = document.forms[0]
        const show = (box, list, isOn) => { box.ariaExpanded = isOn; list.hidden = !isOn }
        const take = (box, list, row) => {
          form[box.id].value = box.textContent = row.textContent
          show(box, list, false)
        }
        for (const [box, list] of [[land, lands], [seat, seats]]) {
          show(box, list, false)
          box.onclick = () => show(box, list, true)
          list.onclick = event => take(box, list, event.target)
        }
        land.onkeydown = event => {
          if (event.key !== 'Enter') return
          show(land, lands, true)
          lands.firstChild.focus()
        }
        lands.onkeydown = ({ key, target }) => {
          if (key === 'ArrowDown') target.nextSibling.focus()
          if (key !== 'Enter') return
          take(land, lands, target)
          land.focus()
        }
        seat.onkeydown = ({ key }) => {
          if (key === 'a') show(seat, seats, true)
          if (key === 'a') seat.setAttribute('aria-activedescendant', 'aisle')
          if (key === 'Tab' && !seats.hidden) take(seat, seats, aisle)
        }
        customElements.define('x-gift', class extends HTMLElement {
          connectedCallback() {
            this.attachShadow({ mode: 'open' }).innerHTML = '<label><slot></slot><input type="checkbox" hidden></label>'
            this.shadowRoot.querySelector('input').onchange = ({ target }) => {
              form.gift.value = this.ariaChecked = target.checked
            }
          }
        })
        day.onfocus = () => { days.hidden = false }
        next.onclick = () => { month.textContent = 'June' }
        third.onclick = () => { day.value = month.textContent + ' 3'; days.hidden = true }
      }</script>`,
    '/refer': `<form onsubmit="fetch('/referred?' + new URLSearchParams(new FormData(this))); return false">
        <input name="who" aria-label="Who"><input name="note" aria-label="Note"><button>Create</button></form>
      <script>document.querySelector('input').onkeydown = event => {
        if (event.key === 'ArrowDown') event.target.value = 'Bob Stone'
        else if (event.key === 'Enter' && event.target.value === 'Bob Stone') event.preventDefault()
      }</script>`,
    '/look': `<input aria-label="Name"><script>document.querySelector('input').onkeydown = event => {
        if (event.key === 'ArrowDown') event.target.value = 'Bob Stone'
        if (event.key !== 'Enter') return
        event.preventDefault()
        fetch('/looked?' + event.target.value)
      }</script>`,
    // Its rows take the event that the address names, and can be there before a text.
    '/share': `<input aria-label="Person"><div id="people" style="min-height: 40px"></div>
      <button onclick="fetch('/shared?' + chosen)">Share</button>
      <script>
        let chosen = ''
        const [taken, isOpen] = location.search.slice(1).split('&')
        const field = document.querySelector('input')
        field.oninput = () => {
          const found = ['Ann Lee', 'Bob Stone'].filter(name => name.startsWith(field.value))
          people.innerHTML = found.map(name => '<div>' + name + '</div>').join('')
        }
        if (isOpen) field.oninput()
        if (isOpen) people.style.cursor = 'pointer'
        people.addEventListener(taken, ({ target }) => {
          chosen = target.innerText
          people.innerHTML = ''
        })
      </script>`,
    // Draws the card as its number is typed.
    '/pay': `<section>
      <input name="card_number" oninput="card.innerText = this.value.replace(/.{4}/g, '$& ')"><p id="card">Card</p>
      <input name="n" placeholder="SMS code" autocomplete="one-time-code"><p>Total €20</p>
      <button onclick="fetch('/paid?' + [...document.querySelectorAll('input')].map(each => each.value))">Pay</button>
    </section>`,
  }
}

export async function openShop(): Promise<Shop> {
  const held = new Map<string, Promise<void>>()
  const server = await serve(async ({ method, url = '' }, body, response) => {
    const path = url.split('?')[0]!
    if (path !== '/favicon.ico') shop.requests.push(`${method} ${url} ${body}`.trim())
    await held.get(path)
    response.writeHead(path === '/refused' ? 422 : 200, {
      'Content-Type': 'text/html; charset=utf-8',
      'Cache-Control': 'no-store',
    })
    response.end(`<!doctype html><title>Shop ${path}</title>${STYLE}${pages(shop.layout)[path] ?? ''}`)
  })
  const shop: Shop = {
    ...server,
    requests: [],
    layout: 'first',
    hold(path) {
      let release = () => {}
      held.set(
        path,
        new Promise(resolve => {
          release = resolve
        }),
      )
      return release
    },
  }
  return shop
}
