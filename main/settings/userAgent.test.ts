import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { RequestPipeline, RequestStep } from '../../platform/requests.ts'
import { enableGoogleUASwitcher, getFirefoxUA } from './userAgent.ts'

test('the Firefox version grows with its release periods', () => {
  const release = Date.UTC(2021, 7, 10)
  const at = (time: number) => /Firefox\/(\d+)\.0$/.exec(getFirefoxUA(time))?.[1]
  assert.deepEqual([at(release), at(release + 2479680000 - 1), at(release + 2479680000)], ['91', '91', '92'])
  assert.equal(
    getFirefoxUA(release, 'win32'),
    'Mozilla/5.0 (Windows NT 10.0; WOW64; rv:91.0) Gecko/20100101 Firefox/91.0',
  )
})

test("only requests to Google's sign-in itself say Firefox", () => {
  let step: RequestStep | undefined
  const requests: Pick<RequestPipeline, 'use'> = {
    use(_, used) {
      step = used
      return () => {}
    },
  }
  enableGoogleUASwitcher(requests)
  const judge = (url: string) =>
    step?.({ id: '1', url, method: 'GET', headers: {}, type: 'Document', frameId: '' })
  assert.deepEqual(judge('https://accounts.google.com/signin'), {
    action: 'headers',
    headers: { 'User-Agent': getFirefoxUA() },
  })
  assert.equal(judge('https://example.com/?next=https://accounts.google.com/'), undefined)
  assert.equal(judge('https://accounts.google.com.example.com/'), undefined)
})
