import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { MediaType } from '../../messages/sites/permissions.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import { fakePage, fileWith } from '../../test/support/fakePage.ts'
import { openDecisions } from './decisions.ts'
import { managePermissions } from './permissionManager.ts'

const SITE = 'https://example.com'
const allow = { setting: 'allow', at: 1 }
const block = { setting: 'block', at: 1 }

function start(sites: object = {}) {
  const decisions = openDecisions(fileWith({ version: 1, sites }))
  const manager = managePermissions(decisions, { tabIdOf: () => 'tab', onRecords() {}, onSiteChange() {} })

  /** Gives a function that tells the answer so far. */
  function request(page: PageView, permission: string, mediaTypes?: MediaType[], isMainFrame = true) {
    const limit = new AbortController()
    const details = { requestingUrl: page.url, isMainFrame, mediaTypes }
    const answer = manager.request(page, { permission, details, signal: limit.signal })
    const soFar = () => Promise.race([answer, new Promise(resolve => setImmediate(resolve, 'waits'))])
    return Object.assign(soFar, { limit })
  }
  return { decisions, manager, request }
}

test('of a stored file only whole origins, known keys and real settings are kept', () => {
  const { decisions } = start({
    [`${SITE}/`]: { camera: allow },
    'file:///': { camera: allow },
    [SITE]: { camera: { setting: 'ask' }, usb: allow, midi: 'allow' },
    [`${SITE}:8443`]: { popups: { setting: 'block' }, camera: allow },
  })
  assert.deepEqual(decisions.listPermissions().sites, [
    { origin: `${SITE}:8443`, perms: { camera: allow, popups: { setting: 'block', at: 0 } } },
  ])
})

test('a request is allowed, refused or put to the user', async () => {
  const both: MediaType[] = ['video', 'audio']
  const cases: [stored: object, request: [string, MediaType[]?, boolean?], answer: boolean | 'waits'][] = [
    [{ camera: allow, microphone: allow }, ['media', both], true],
    [{ camera: allow }, ['media', both], 'waits'],
    [{ camera: block, microphone: allow }, ['media', both], false],
    [{ camera: allow }, ['media', ['video'], false], false],
    [{ camera: allow }, ['media', []], false],
    [{}, ['geolocation'], false],
    [{ geolocation: allow }, ['geolocation'], true],
    [{}, ['hid'], false],
    [{}, ['fullscreen', undefined, false], true],
    [{}, ['clipboard-sanitized-write'], true],
  ]
  for (const [stored, args, answer] of cases) {
    const { request } = start({ [SITE]: stored })
    assert.equal(await request(fakePage(SITE), ...args)(), answer, JSON.stringify([stored, args]))
  }
})

test('a grant covers its own origin and partition, and a private one ends with its page', async () => {
  const { decisions, manager, request } = start()
  const secret = fakePage(SITE, 'private')
  const first = request(secret, 'media', ['video', 'audio'])
  manager.grant(1)
  assert.equal(await first(), true)
  assert.deepEqual(decisions.of(SITE), {})

  const camera = (url: string, partition?: string) => request(fakePage(url, partition), 'media', ['video'])()
  const others = [
    camera(SITE),
    camera(SITE, 'other'),
    camera('http://example.com', 'private'),
    camera(`${SITE}:8443`, 'private'),
  ]
  assert.deepEqual(await Promise.all(others), ['waits', 'waits', 'waits', 'waits'])
  assert.equal(await request(secret, 'media', ['video'])(), true)
  secret.emit('document-gone')
  assert.equal(await camera(SITE, 'private'), 'waits')
})

test('no page waits for ever: its end, the time limit and a Block refuse the request and take the button', async () => {
  const { manager, request } = start()
  const leaving = fakePage('https://leaving.example')
  const waiting = [leaving, fakePage('https://slow.example'), fakePage(SITE), fakePage(SITE, 'private')].map(
    page => request(page, 'media', ['video']),
  )
  leaving.emit('document-gone')
  waiting[1]!.limit.abort()
  manager.setDecision(SITE, 'camera', 'block')
  assert.deepEqual(await Promise.all(waiting.map(soFar => soFar())), [false, false, false, 'waits'])
  assert.deepEqual(
    manager.records().map(({ permissionId }) => permissionId),
    [4],
  )
})
