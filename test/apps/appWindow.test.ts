import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { ask, openWeb, readStored, withFakeDevices } from '../sites/support.ts'
import { keepTrying, startBrowser } from '../support/browser.ts'
import { choose } from '../support/menu.ts'
import { tabTitles } from '../support/tabs.ts'
import { becomes } from '../support/wait.ts'
import { APP_ID, IS_BROWSER_WINDOW, profileWith, shown } from './support.ts'

const posted: string[] = []
const web = await openWeb((request, response) => {
  const { url = '', method } = request
  if (url === '/app/worker.js') {
    response.setHeader('Content-Type', 'text/javascript')
    response.end(`onfetch = event => event.respondWith(fetch(event.request))`)
    return undefined
  }
  if (url === '/app/login') {
    response.writeHead(302, { Location: `${web.origin('login')}/` })
    response.end()
    return undefined
  }
  if (url === '/pay' && method === 'POST') {
    request.on('data', data => posted.push(String(data)))
  }
  return PAGES[url] ?? ''
})
const site = web.origin('notes')
const PAGES: Record<string, string> = {
  '/app/': `<a id=inner href=two>two</a> <a id=outer href=${web.origin('other')}/outer>outer</a>
    <a id=login href=login>login</a> <a id=window href=three target=_blank>three</a>
    <button id=popup onclick="open('${web.origin('login')}/popup', 'sign-in', 'width=500,height=400')">Sign in</button>
    <button id=ask onclick="document.title = confirm('Sure?')">ask</button>
    <button id=mic onclick="navigator.mediaDevices.getUserMedia({ audio: true }).then(() => document.title = 'heard', error => document.title = error.name)">mic</button>
    <input id=file type=file><button id=full onclick="document.body.requestFullscreen()">full</button>
    <script>onmessage = ({ data, source }) => { document.title = data; source.postMessage('welcome', '*') }</script>`,
  '/': `<form action=/pay method=post><input name=user value=ada><button id=send>send</button></form>`,
  '/pay': `<a id=back href=${site}/app/>back</a>`,
  '/popup': `<script>opener.postMessage('signed in', '*'); onmessage = ({ data }) => data === 'welcome' && close()</script>`,
}

const userDataPath = profileWith({ startUrl: `${site}/app/`, themeColor: '#204080' })
const browser = await startBrowser({
  userDataPath,
  args: [`--app-id=${APP_ID}`],
  environment: withFakeDevices(),
  isReady: `document.querySelector('.as-back')`,
})
after(async () => {
  await browser.close()
  web.close()
})

const text = (selector: string) => shown(browser, selector)
