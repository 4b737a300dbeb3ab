import assert from 'node:assert/strict'
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { removeFolder } from '../../main/util/removeFolder.ts'
import { type Browser, startBrowser } from '../support/browser.ts'
import { startChromium } from '../support/plainChromium.ts'
import { everydayPages } from './everydayPages.ts'
import { openStage, type Stage } from './stage.ts'

const profile = mkdtempSync(join(tmpdir(), 'corvella-plain-'))
const inChromium = new Map<string, unknown>()
let stage: Stage
let browser: Browser

before(async () => {
  stage = await openStage()
  const chromium = await startChromium(profile, 'about:blank')
  try {
    for (const [name, act] of Object.entries(everydayPages)) {
      const report = stage.play(act, chromium.open).then(played => played.report())
      inChromium.set(name, await report.catch(String))
    }
  } finally {
    await chromium.close()
  }
  browser = await startBrowser()
})

after(async () => {
  await browser?.close()
  stage.close()
  removeFolder(profile)
})

for (const [name, act] of Object.entries(everydayPages)) {
  test(name, async () => {
    const expected = inChromium.get(name)
    assert.doesNotMatch(String(expected), /^\w*Error\b/, 'The page fails in Chromium too')
    const played = await stage.play(act, browser.launchAgain)
    assert.deepEqual(await played.report(), expected)
  })
}
