import assert from 'node:assert/strict'
import { test } from 'node:test'
import { hostsIn, readFiltering, requestDomainIsException } from './filtering.ts'

test('a name in quotes is the name, and one behind a dot, "*" or "||" has all hosts below it', () => {
  assert.deepEqual(
    hostsIn(`"a.org" 'b.org', “c.org” .d.org *.e.org https://*.f.org/* *://*.g.org *h.org ||i.org^ *. * x.*`),
    ['a.org', 'b.org', 'c.org', ...['d', 'e', 'f', 'g', 'h', 'i'].map(name => `*.${name}.org`)],
  )
  const isFree = (host: string) =>
    requestDomainIsException(readFiltering({ exceptionDomains: ['*.Shop.example'] }), host)
  const hosts = ['shop.example', 'www.shop.example', 'a.b.shop.example', 'workshop.example']
  assert.deepEqual(hosts.filter(isFree), hosts.slice(0, 3))
})

test('a list of sites may hold whole addresses', () => {
  assert.deepEqual(
    hostsIn('https://a.org?x, b.org/ ,, localhost:3000\nHTTP://[::1]:81/x c.org.; müller.org, http:// '),
    ['a.org', 'b.org', 'localhost', '[::1]', 'c.org', 'xn--mller-kva.org'],
  )
  assert.deepEqual(
    hostsIn(`https://a.org/1,news.html;s=2?at=3,4 https://b.org/,c.org/5,'https://d.org/6','https://e.org'`),
    ['a.org', 'b.org', 'c.org', 'd.org', 'e.org'],
  )
})
