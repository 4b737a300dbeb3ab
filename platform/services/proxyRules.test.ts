import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type ProxySettings, toEngineProxy } from './proxyRules.ts'

const server = (scheme: string, host: string, port: number) => ({ scheme, host, port })
const fixed = (rules: object, bypassList: string[] = []) => ({
  mode: 'fixed_servers',
  rules: { ...rules, bypassList },
})
const nowhere = server('http', 'unusable-proxy.invalid', 80)

const cases: [settings: ProxySettings, expected: object][] = [
  [{}, { mode: 'direct' }],
  [{ proxyRules: ' ' }, { mode: 'direct' }],
  [{ proxyRules: 'direct://' }, { mode: 'direct' }],
  [{ proxyRules: 'localhost:8080' }, fixed({ singleProxy: server('http', 'localhost', 8080) })],
  [{ proxyRules: 'socks5://[::1]' }, fixed({ singleProxy: server('socks5', '[::1]', 1080) })],
  [{ proxyRules: 'HTTPS://proxy.test/' }, fixed({ singleProxy: server('https', 'proxy.test', 443) })],
  [{ proxyRules: 'first:1, second:2' }, fixed({ singleProxy: server('http', 'first', 1) })],
  [
    { proxyRules: 'http=foo:80; ftp=foo2; https=direct://; socks=bar' },
    fixed({ proxyForHttp: server('http', 'foo', 80), fallbackProxy: server('socks4', 'bar', 1080) }),
  ],
  [
    { proxyRules: 'foo', proxyBypassRules: '*.a.test, <local>,<-loopback>,' },
    fixed({ singleProxy: server('http', 'foo', 80) }, ['*.a.test', '<local>']),
  ],
  [{ proxyRules: 'user:secret@foo:80' }, fixed({ singleProxy: nowhere })],
  [{ proxyRules: 'foo:99999' }, fixed({ singleProxy: nowhere })],
  [
    { proxyRules: 'müller.test', proxyBypassRules: '*.bücher.test' },
    fixed({ singleProxy: server('http', 'xn--mller-kva.test', 80) }, ['*.xn--bcher-kva.test']),
  ],
  [{ proxyRules: 'gopher://foo:70' }, fixed({ singleProxy: nowhere })],
  [
    { proxyRules: 'foo', pacScript: ' http://a.test/x.pac ' },
    { mode: 'pac_script', pacScript: { url: 'http://a.test/x.pac' } },
  ],
]

for (const [settings, expected] of cases) {
  test(`proxy settings ${JSON.stringify(settings)}`, () => {
    assert.deepEqual(toEngineProxy(settings), expected)
  })
}
