import assert from 'node:assert/strict'
import { execFile } from 'node:child_process'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { promisify } from 'node:util'
import { build } from 'esbuild'
import { findChromium } from '../platform/engine/executable.ts'

/** Runs in the page, whose language is Egyptian Arabic. */
const script = `
  import { bindStrings } from './bind.ts'
  import { setLanguage } from './index.ts'

  setLanguage('ar-EG', { goBack: 'رجوع' })
  bindStrings(document)

  document.querySelector('button').dataset.label = 'taskDeleteWarning'
  try {
    bindStrings(document)
  } catch (error) {
    document.title = error.message
  }
`

const page = `<!doctype html>
  <meta charset="utf-8">
  <meta http-equiv="content-security-policy" content="require-trusted-types-for 'script'">
  <body>
    <p data-string="undo">old</p>
    <p data-string="taskDeleteWarning">old</p>
    <p data-string="taskDeleteWarning" data-allowHTML>old</p>
    <p data-string="noSuchText">old</p>
    <button data-label="goBack"></button>
    <input data-value="disableAutofill">
    <script src="script.js"></script>`

async function open(folder: string): Promise<string> {
  const chromium = findChromium()
  assert(chromium, 'This test needs Chromium.')
  const options = [
    '--headless',
    '--no-sandbox',
    '--disable-gpu',
    `--user-data-dir=${join(folder, 'profile')}`,
  ]
  const run = promisify(execFile)(chromium, [...options, '--dump-dom', join(folder, 'page.html')], {
    timeout: 30_000,
  })
  return (await run).stdout
}

test('a page under Trusted Types gets its texts', async t => {
  const folder = await mkdtemp(join(tmpdir(), 'corvella-bind-'))
  t.after(() => rm(folder, { recursive: true, force: true, maxRetries: 5 }))
  await writeFile(join(folder, 'page.html'), page)
  await build({
    stdin: { contents: script, resolveDir: import.meta.dirname },
    bundle: true,
    outfile: join(folder, 'script.js'),
  })

  const shown = await open(folder)
  const expected = [
    '<title>invalid data-label value: [object Object]</title>',
    '<html lang="ar">',
    '<body class="rtl">',
    '<p data-string="undo">Undo</p>',
    '<p data-string="taskDeleteWarning">old</p>',
    '<p data-string="taskDeleteWarning" data-allowhtml="">Task deleted. <a href="#">Undo?</a></p>',
    '<p data-string="noSuchText">old</p>',
    'title="رجوع" aria-label="رجوع"',
    '<input data-value="disableAutofill" value="Disable Autofill">',
  ]
  assert.deepEqual(
    expected.filter(part => !shown.includes(part)),
    [],
    shown,
  )
})
