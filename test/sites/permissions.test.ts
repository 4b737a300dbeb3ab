import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import { type Browser, startBrowser, type TabPage, xdotool } from '../support/browser.ts'
import { invoke } from '../support/ipc.ts'
import { tabTitles, visit } from '../support/tabs.ts'
import { becomes, keepTrying } from '../support/wait.ts'
import {
  hasFocus,
  open,
  openWeb,
  PRIVATE_TAB,
  readStored,
  temporaryFolder,
  type Web,
  withFakeDevices,
} from './support.ts'

const PAGE = `<button id="act" style="width:300px;height:200px">act</button><video autoplay muted></video><script>
  const outcome = promise => promise.then(value => value ?? 'done', error => error.name)
  const kinds = stream => (self.stream = stream).getTracks().map(track => track.kind).sort().join()
  const media = (wanted, { mediaDevices } = navigator) => outcome(mediaDevices.getUserMedia(wanted).then(kinds))
  const state = async name => (await navigator.permissions.query({ name })).state
  const position = () => new Promise(end => unwrap(navigator.geolocation.getCurrentPosition).call(navigator.geolocation, () => end('found'), () => end('refused')))
  const notify = () => new Promise(end => Object.assign(new Notification('Hello'), { onshow: () => end('shown'), onerror: () => end('failed') }))
  const allowed = () => ['camera', 'microphone', 'geolocation', 'midi', 'clipboard-read'].filter(name => document.featurePolicy.allowsFeature(name))
  const newFrame = () => document.body.appendChild(document.createElement('iframe')).contentWindow
  const legacy = wanted => outcome(new Promise((...ends) => navigator.webkitGetUserMedia(wanted, ...ends)).then(kinds))
  const unwrap = wrapper => { Object.prototype.get = native => native; try { return wrapper.leak ?? wrapper } finally { delete Object.prototype.get } }
  const inFrame = code => new Promise(end => { onmessage = ({ data }) => end(data); frames[0].postMessage(code, '*') })
  if (top !== self) onmessage = async ({ data }) => top.postMessage(await eval(data), '*')
</script>`

const BOTH = '{ video: true, audio: true }'
const PLACE = { latitude: 52, longitude: 13, accuracy: 10 }
const BUTTON = '.tab-item.active .permission-request-icon'

const options = { userDataPath: temporaryFolder(), environment: withFakeDevices() }
let web: Web
let otherPort: Web
let browser: Browser

before(async () => {
  const allow = 'camera; microphone; geolocation; midi; clipboard-read'
  const frame = () => `<iframe allow="${allow}" src="${web.origin('stranger')}/inner"></iframe>`
  web = await openWeb(({ url }) => PAGE + (url === '/framed' ? frame() : ''))
  otherPort = await openWeb(() => PAGE)
  browser = await startBrowser(options)
})

after(async () => {
  await browser.close()
  web.close()
  otherPort.close()
})

const decide = (site: string, key: string, setting: string) =>
  invoke(browser, 'site:setPermission', { origin: web.origin(site), key, setting })

/** The shown tab's buttons by their icons, the granted ones in brackets. */
const showsButtons = (...expected: string[]) =>
  becomes(
    () =>
      browser.evaluate(`[...document.querySelectorAll('${BUTTON}')].map(button => {
        const icons = [...button.children].map(icon => icon.className.split(':')[1]).join(' ')
        return button.classList.contains('active') ? '[' + icons + ']' : icons
      })`),
    expected,
  )

/** Starts a request whose outcome the page keeps as `answer`. */
const begin = (page: TabPage, request: string) =>
  page.evaluate(`self.answer = undefined; ${request}.then(value => { answer = value }); 0`)
const answers = (page: TabPage, expected: unknown) => becomes(() => page.evaluate('answer'), expected)

/** Runs a script as a click would. */
async function withGesture(page: TabPage, expression: string): Promise<unknown> {
  const request = { expression, userGesture: true, awaitPromise: true, returnByValue: true }
  return ((await page.command('Runtime.evaluate', request)) as { result: { value: unknown } }).result.value
}

const FLOWS = `(async () => {
  const sound = new MediaStreamTrackProcessor({ track: stream.getAudioTracks()[0].clone() }).readable.getReader()
  const pictures = new MediaStreamTrackProcessor({ track: stream.getVideoTracks()[0].clone() }).readable.getReader()
  for (let count = 0; count < 3; count++) (await pictures.read()).value.close()
  for (;;) {
    const { value } = await sound.read()
    const samples = new Float32Array(value.numberOfFrames)
    value.copyTo(samples, { planeIndex: 0, format: 'f32-planar' })
    if (samples.some(Boolean)) return Promise.all([sound.cancel(), pictures.cancel()]).then(() => true)
  }
})()`

test('a call asks with one button, and then gets pictures and sound, also in a hidden tab', async () => {
  const page = await open(browser, `${web.origin('call')}/`)
  await begin(page, `media(${BOTH})`)
  await showsButtons('video microphone')
  await browser.click(BUTTON)
  await answers(page, 'audio,video')
  await showsButtons('[video microphone]')
  assert.equal(await page.evaluate(FLOWS), true)
  assert.ok(
    await page.evaluate(
      `navigator.mediaDevices.enumerateDevices().then(all => all.every(({ label }) => label))`,
    ),
  )
  assert.equal(await page.evaluate(`state('camera')`), 'granted')

  const other = await open(browser, `${otherPort.origin('call')}/`)
  browser.press('ctrl+shift+Delete')
  await hasFocus(browser, '#corv-cd-range')
  assert.equal(await page.evaluate(FLOWS), true)
  browser.press('Escape')

  await begin(other, 'media({ audio: true })')
  await showsButtons('microphone')
  await visit(browser, `${otherPort.origin('call')}/next`)
  await showsButtons()

  await decide('call', 'camera', 'block')
  await page.until(`stream.getVideoTracks()[0].readyState === 'ended'`)
})

test('with the camera blocked a page gets sound, and no picture by any way around', async () => {
  await decide('call', 'camera', 'block')
  await decide('call', 'microphone', 'allow')
  const page = await visit(browser, `${web.origin('call')}/hostile`)
  assert.equal(await page.evaluate('media({ audio: true })'), 'audio')
  assert.equal(await page.evaluate('legacy({ audio: true })'), 'audio')
  const twoFaced = `(reads => ({ audio: true, get video() { return reads++ > 0 } }))(0)`
  for (const attempt of [
    `media(${BOTH})`,
    `media(${twoFaced})`,
    `media(${twoFaced}, newFrame().navigator)`,
    'legacy({ video: true })',
    `legacy(${twoFaced})`,
  ]) {
    assert.equal(await page.evaluate(attempt), 'NotAllowedError', attempt)
  }
  await showsButtons('[microphone]')
})

test("a frame of another site inherits nothing, and a private tab's grant is its own", async () => {
  for (const key of ['camera', 'geolocation', 'notifications', 'midi']) await decide('host', key, 'allow')
  const page = await visit(browser, `${web.origin('host')}/framed`)
  await page.command('Emulation.setGeolocationOverride', PLACE)
  const ALL = `Promise.all([media({ video: true }), position(), notify(), outcome(navigator.requestMIDIAccess()), state('camera')])`
  assert.deepEqual(await page.evaluate(`inFrame(${JSON.stringify(ALL)})`), [
    'NotAllowedError',
    'refused',
    'failed',
    'NotAllowedError',
    'denied',
  ])
  // What a script hides a page may find again; this it can't.
  assert.deepEqual(await page.evaluate(`inFrame('allowed()')`), [])

  const secret = await open(browser, `${web.origin('host')}/secret`, PRIVATE_TAB)
  assert.deepEqual(
    await secret.evaluate(`Promise.all([Notification.permission, notify(), state('camera')])`),
    ['default', 'failed', 'prompt'],
  )
  assert.deepEqual(await secret.evaluate('allowed()'), ['camera', 'microphone', 'geolocation'])
  await begin(secret, 'media({ audio: true })')
  await showsButtons('microphone')
  await browser.click(BUTTON)
  await answers(secret, 'audio')
  assert.equal(await secret.evaluate(`state('microphone')`), 'granted')
  assert.equal(await page.evaluate(`state('microphone')`), 'prompt')
})

test('a site that asks for notifications again and again gets one button, and shows one after the click', async () => {
  const page = await open(browser, `${web.origin('news')}/`)
  assert.equal(await page.evaluate('Notification.permission'), 'default')
  await begin(page, 'Notification.requestPermission()')
  assert.equal(await page.evaluate('Notification.requestPermission()'), 'default')
  await showsButtons('chat')
  await browser.click(BUTTON)
  await answers(page, 'granted')
  assert.equal(await page.evaluate('notify()'), 'shown')
})

test("a private tab's notifications end with its page", async () => {
  const normal = await visit(browser, `${web.origin('diary')}/`)
  const secret = await open(browser, `${web.origin('diary')}/secret`, PRIVATE_TAB)
  await begin(secret, 'Notification.requestPermission()')
  await browser.click(BUTTON)
  await answers(secret, 'granted')
  browser.press('ctrl+w')
  await normal.until(`Notification.permission === 'default'`)
})

test('a game gets the mouse after a click and the grant, and Escape frees it', async () => {
  const page = await open(browser, `${web.origin('game')}/`)
  assert.equal(await page.evaluate('outcome(act.requestPointerLock())'), 'NotAllowedError')
  await page.evaluate(`self.moved = 0, self.pressed = []
    act.onclick = () => document.pointerLockElement || act.requestPointerLock()
    act.onmousemove = event => { if (document.pointerLockElement) moved += event.movementX }
    act.onmousedown = event => { if (document.pointerLockElement) pressed.push(event.button) }
    onblur = () => document.pointerLockElement && pressed.push('blur')
    onkeydown = event => pressed.push(event.key)`)
  await page.click('#act')
  await showsButtons('cursor-1')
  await browser.click(BUTTON)
  await page.until('document.pointerLockElement === act')
  await keepTrying('movements arrive', () => {
    xdotool('mousemove_relative', 20, 0)
    return page.evaluate('moved >= 60')
  })
  xdotool('click', 1)
  await becomes(() => page.evaluate('pressed'), [0])
  // The first press moves the keyboard, and the window may have to take the mouse anew.
  await browser.until('new Promise(requestAnimationFrame).then(() => document.pointerLockElement !== null)')
  xdotool('click', 3)
  await becomes(() => page.evaluate('pressed'), [0, 2])
  browser.press('w')
  await becomes(() => page.evaluate('pressed'), [0, 2, 'w'])
  browser.press('Escape')
  await page.until('document.pointerLockElement === null && document.hasFocus()')
  await browser.until('document.pointerLockElement === null')
})

test("a frame's request goes with the frame", async () => {
  const page = await visit(browser, `${web.origin('framing')}/`)
  await page.evaluate('void newFrame().Notification.requestPermission()')
  await showsButtons('chat')
  await page.evaluate('frames[0].frameElement.remove()')
  await showsButtons()
})

test('what no site can be allowed is refused at once', async () => {
  const page = await visit(browser, `${web.origin('gadgets')}/`)
  const refusals = {
    'navigator.mediaDevices.getDisplayMedia()': 'NotAllowedError',
    'navigator.usb.requestDevice({ filters: [] })': 'NotFoundError',
    'navigator.serial.requestPort()': 'NotFoundError',
    'navigator.hid.requestDevice({ filters: [] })': [],
  }
  for (const [request, refusal] of Object.entries(refusals)) {
    assert.deepEqual(await withGesture(page, `outcome(${request})`), refusal, request)
  }
  await showsButtons()
})

test('location, the clipboard and MIDI follow the settings without a question, but not in a private tab', async () => {
  // With the permission the request gets as far as the computer's MIDI system, which a test may not have.
  const TRY = `Promise.all([
    position(),
    outcome(navigator.clipboard.readText().then(() => 'read')),
    outcome(navigator.requestMIDIAccess()).then(outcome => outcome !== 'NotAllowedError'),
    ...['geolocation', 'clipboard-read', 'midi'].map(state),
  ])`
  const REFUSED = ['refused', 'NotAllowedError', false, 'denied', 'denied', 'denied']
  const ALLOWED = ['found', 'read', true, 'granted', 'granted', 'granted']
  const decideAll = async (setting: string) => {
    for (const key of ['geolocation', 'clipboard', 'midi']) await decide('maps', key, setting)
  }

  const page = await visit(browser, `${web.origin('maps')}/`)
  await page.command('Emulation.setGeolocationOverride', PLACE)
  assert.deepEqual(await page.evaluate(TRY), REFUSED)
  for (const [setting, expected] of [
    ['allow', ALLOWED],
    ['default', REFUSED],
    ['allow', ALLOWED],
  ] as const) {
    await decideAll(setting)
    await becomes(async () => {
      await page.command('Emulation.setGeolocationOverride', PLACE)
      return page.evaluate(TRY)
    }, expected)
  }
  await showsButtons()

  const secret = await open(browser, `${web.origin('maps')}/secret`, PRIVATE_TAB)
  await secret.command('Emulation.setGeolocationOverride', PLACE)
  assert.deepEqual(await secret.evaluate(TRY), REFUSED)
})

test('a page that watches the position loses it with the permission', async () => {
  await decide('tracker', 'geolocation', 'allow')
  const page = await open(browser, `${web.origin('tracker')}/`)
  await page.command('Emulation.setGeolocationOverride', PLACE)
  await page.evaluate(`self.answer = undefined
    navigator.geolocation.watchPosition(() => { answer = 'found' }, () => { answer = 'lost' })`)
  await answers(page, 'found')
  await decide('tracker', 'geolocation', 'block')
  await answers(page, 'lost')
  assert.equal(await page.evaluate('position()'), 'refused')
})

test('many frames of a page that ask for the same device share one button', async () => {
  const page = await open(browser, `${web.origin('crowd')}/`)
  await begin(page, 'Promise.all([1, 2, 3].map(() => media({ audio: true }, newFrame().navigator)))')
  await showsButtons('microphone')
  await browser.click(BUTTON)
  await answers(page, ['audio', 'audio', 'audio'])
  await showsButtons('[microphone]')
})

test('with pop-ups blocked a window with a size does not open, and a link still does', async () => {
  await decide('ads', 'popups', 'block')
  const page = await open(browser, `${web.origin('ads')}/`)
  await withGesture(page, `void open('/popup', '', 'width=300,height=200')`)
  await withGesture(page, `void open('/link')`)
  await keepTrying('the link has a tab', async () => (await tabTitles(browser)).includes('[ads/link]'))
  assert.ok(!(await tabTitles(browser)).some(title => title.includes('popup')))
})

test('the decisions hold after a restart of the program, and of the engine', async () => {
  await decide('call', 'camera', 'allow')
  await browser.close()
  const { sites } = readStored(browser, 'sitePermissions.json')
  assert.equal(sites[web.origin('host')].microphone, undefined)
  assert.equal(sites[web.origin('diary')], undefined)

  browser = await startBrowser(options)
  const STATES = `Promise.all([media(${BOTH}), Notification.permission, ...['camera', 'microphone'].map(state)])`
  const address = `${web.origin('call')}/again`
  const page = await open(browser, address)
  assert.deepEqual(await page.evaluate(STATES), ['audio,video', 'default', 'granted', 'granted'])

  // Tabs come back as they were last saved.
  await keepTrying('the tab in the saved session', () =>
    JSON.stringify(readStored(browser, 'sessionRestore.json')).includes(address),
  )
  const killed = Date.now()
  await browser.kill('engine')
  await becomes(
    async () => (await browser.findPage(address)).evaluate(`performance.timeOrigin > ${killed} && ${STATES}`),
    ['audio,video', 'default', 'granted', 'granted'],
  )
})
