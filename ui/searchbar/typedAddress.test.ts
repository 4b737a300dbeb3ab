import assert from 'node:assert/strict'
import { test } from 'node:test'
import { fakeWindow } from '../../test/support/fakeWindow.ts'

fakeWindow()
const { intranetAddress, learnIntranet } = await import('./typedAddress.ts')
const { places } = await import('../places/places.ts')
const { tasks } = await import('../tabState/tabState.ts')

test('a host where the user has been makes an address of a text, but not of words', async () => {
  places.getIntranetSites = async () => [
    'http://wiki.corp:3000',
    'https://jira',
    'http://c',
    'https://localhost:8443',
    'http://0.0.0.0:8000',
  ]
  await learnIntranet()
  tasks.setSelected(tasks.add())
  for (const url of ['http://fresh/start', 'https://down.example.com/', 'zuli://settings'])
    tasks.getSelected()!.tabs.add({ url })
  const cases = {
    'wiki.corp/new': 'http://wiki.corp/new',
    'wiki.corp:8080': 'http://wiki.corp:8080/',
    ' JIRA/browse/A-1 ': 'https://jira/browse/A-1',
    'http://jira/browse': 'http://jira/browse',
    jira: 'https://jira/',
    'fresh/page': 'http://fresh/page',
    'localhost:8443/new': 'https://localhost:8443/new',
    'localhost:3000/new': undefined,
    // It may speak only HTTP.
    'down.example.com/new': undefined,
    'localhost refused': undefined,
    'jira? what is it': undefined,
    'anna@wiki.corp': undefined,
    'wiki/new': undefined,
    wiki: undefined,
    0: undefined,
    'c++': undefined,
    'jira:great': undefined,
    settings: undefined,
  }
  for (const [text, address] of Object.entries(cases)) assert.equal(intranetAddress(text), address, text)
})
