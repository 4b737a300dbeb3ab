import assert from 'node:assert/strict'
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'

/** As in a process of its own, which knows nothing of the downloads of the others. */
const inProfile = async (name: string): Promise<typeof import('./download.ts')> =>
  import(`./download.ts?${name}`)

test('files that two profiles put in one place at the same moment are both there', async t => {
  const folder = mkdtempSync(join(tmpdir(), 'corvella-download-'))
  t.after(() => rmSync(folder, { recursive: true }))
  let end!: () => void
  const ended = new Promise<undefined>(resolve => {
    end = () => resolve(undefined)
  })
  const downloads = ['one', 'other'].map(async profile => {
    const { Download } = await inProfile(profile)
    const file = join(folder, `${profile}.waiting`)
    writeFileSync(file, profile)
    const url = 'https://example.com/report.pdf'
    const mime = Promise.resolve('')
    return new Download({ url, name: 'report.pdf', file, ended, mime, stop() {} })
  })
  const saved = (await Promise.all(downloads)).map(async download => {
    await download.saveTo(join(folder, 'report.pdf'))
    return readFileSync(download.savePath, 'utf8')
  })
  end()
  assert.deepEqual(await Promise.all(saved), ['one', 'other'])
  assert.deepEqual(readdirSync(folder).toSorted(), ['report (2).pdf', 'report.pdf'])
})
