import assert from 'node:assert/strict'
import { test } from 'node:test'
import { siteOf } from './siteOf.ts'

test('a host belongs to the name that was registered under its longest public suffix', () => {
  const sites = {
    'a.b.example.co.uk': 'example.co.uk',
    '.WWW.Example.COM.': 'example.com',
    'www.one.act.edu.au': 'one.act.edu.au',
    'me.github.io': 'me.github.io',
    'a.b.unlisted': 'b.unlisted',
    localhost: 'localhost',
    '127.0.0.1': '127.0.0.1',
    '[::1]': '[::1]',
    '': '',
  }
  for (const [host, site] of Object.entries(sites)) assert.equal(siteOf(host), site, host)
})
