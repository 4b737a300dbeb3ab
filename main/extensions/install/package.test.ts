import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { idFromKey } from '../../../platform/extensions/ids.ts'
import { crx2, crx3, newPublisher, zip } from '../../../test/extensions/packages.ts'
import { safeEntryPath, unzip, writeFiles } from './archive.ts'
import { parseCrx, readFields } from './crx.ts'

const ann = newPublisher()
const bob = newPublisher('ec')
const archive = zip([{ name: 'a.txt', content: 'a' }])

test('a package belongs to whoever has signed it, beside other signatures', () => {
  const cases = [
    [crx2(archive, ann), ann],
    [crx3(archive, [ann]), ann],
    [crx3(archive, [ann, bob], bob), bob],
  ] as const
  for (const [bytes, { publicKey }] of cases) {
    const { id, zip, ...crx } = parseCrx(bytes)
    assert.deepEqual([id, zip, crx.publicKey], [idFromKey(publicKey), archive, publicKey])
  }
})

test('a package that is not as its publisher made it is refused', () => {
  const whole = crx3(archive, [ann])
  const changed = (bytes: Buffer, at: number, value = bytes.at(at)! ^ 1) => {
    const copy = Buffer.from(bytes)
    copy[at < 0 ? copy.length + at : at] = value
    return copy
  }
  const cases = [
    [archive, 'Not a CRX file'],
    [whole.subarray(0, 15), 'Not a CRX file'],
    [changed(whole, 4, 4), 'Unsupported CRX version 4'],
    [changed(whole, 10, 255), 'Truncated CRX file'],
    [changed(crx2(archive, ann), 10, 255), 'Truncated CRX file'],
    [changed(whole, -1), 'The signature of the package does not match its content.'],
    [changed(crx2(archive, ann), -1), 'The signature of the package does not match its content.'],
    [crx3(archive, [bob], ann), 'CRX3 key does not match its id'],
  ] as const
  for (const [bytes, message] of cases) assert.throws(() => parseCrx(bytes), { message })
})

test('a damaged header is refused, and numbers in it are passed over', () => {
  const fieldOfEachKind = [0x08, 0x96, 0x01, 0x11, 1, 2, 3, 4, 5, 6, 7, 8, 0x1d, 1, 2, 3, 4, 0x22, 1, 65]
  assert.deepEqual(readFields(Buffer.from(fieldOfEachKind)), [
    [1, 150],
    [4, Buffer.from('A')],
  ])
  for (const cut of [[0x22, 5, 1], [0x80], [0x11, 1], Array(200).fill(255)])
    assert.throws(() => readFields(Buffer.from(cut)), { message: 'Truncated CRX header' })
  assert.throws(() => readFields(Buffer.from([0x0f])), { message: 'Unsupported CRX header' })
})

test('an archive that declares too much, or lies about it, is not unpacked', async () => {
  const entry = { name: 'a', content: 'x'.repeat(1000) }
  assert.equal((await unzip(zip([entry]), 1000)).get('a')?.length, 1000)
  await assert.rejects(unzip(zip([entry, entry]), 1999), {
    message: 'The extension is too large to install.',
  })
  await assert.rejects(unzip(zip([{ ...entry, declaredSize: 10 }])), /too many bytes/)
})

test('no entry leaves its folder', t => {
  const folder = mkdtempSync(join(tmpdir(), 'corvella-archive-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const names = ['', '../a', 'a/../../b', 'a\\..\\b', '/a', '\\a', 'C:a', 'a\0b', '.']
  for (const name of names) assert.equal(safeEntryPath(folder, name), undefined, name)

  const content = Buffer.from('text')
  writeFiles(folder, new Map(['empty/', 'a/b/c.txt'].map(name => [name, content])))
  assert.deepEqual(readFileSync(join(folder, 'a/b/c.txt')), content)
  assert.throws(() => writeFiles(folder, new Map([['../a', content]])), {
    message: 'The package contains an unsafe file path: ../a',
  })
})
