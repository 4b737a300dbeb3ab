import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import sharp from 'sharp'
import { toIcon } from './icons.ts'
import { writeIco } from './icoWriter.ts'

const folder = mkdtempSync(join(tmpdir(), 'corvella-icons-'))
process.on('exit', () => rmSync(folder, { recursive: true, force: true }))

const draw = (width: number, height = width) =>
  sharp({ create: { width, height, channels: 4, background: '#2060c0' } }).png()

/** Has another program make an icon file, as servers have it. */
function makeIco(name: string, ...pngs: Buffer[]): Buffer {
  const files = pngs.map((png, index) => {
    const file = join(folder, `${name}${index}.png`)
    writeFileSync(file, png)
    return file
  })
  const ico = join(folder, `${name}.ico`)
  execFileSync('icotool', ['-c', '-o', ico, ...files])
  return readFileSync(ico)
}

async function sizeOf(bytes: Buffer): Promise<number[] | undefined> {
  const icon = await toIcon(bytes)
  if (!icon) return undefined
  const { width, height, format } = await sharp(icon).metadata()
  assert.equal(format, 'png')
  return [width, height]
}

test('a picture becomes a PNG of at most 256 pixels, whatever its format', async () => {
  assert.deepEqual(await sizeOf(await draw(1000, 500).toBuffer()), [256, 128])
  assert.deepEqual(await sizeOf(await draw(64).jpeg().toBuffer()), [64, 64])
  const classic = makeIco('classic', await draw(16).toBuffer(), await draw(48).toBuffer())
  assert.deepEqual(await sizeOf(classic), [48, 48])
})

test('what is no icon is refused before it is decoded', async () => {
  assert.equal(await sizeOf(await draw(4).toBuffer()), undefined)
  assert.equal(await sizeOf(await draw(4097, 10).toBuffer()), undefined)
  assert.equal(await sizeOf(Buffer.from('<html>404</html>')), undefined)
  assert.equal(await sizeOf(Buffer.alloc(0)), undefined)

  const huge = makeIco('huge', await draw(32).toBuffer())
  // The pixels' own header, behind the file's and the entry's.
  huge.writeInt32LE(60_000, 22 + 4)
  huge.writeInt32LE(120_000, 22 + 8)
  assert.equal(await sizeOf(huge), undefined)
  assert.equal(await sizeOf(huge.subarray(0, 20)), undefined)
})

test('Windows gets an icon file with all usual sizes', async () => {
  const file = join(folder, 'written.ico')
  writeFileSync(file, await writeIco(await draw(200, 100).toBuffer()))
  const listed = execFileSync('icotool', ['-l', file], { encoding: 'utf8' })
  const sides = [...listed.matchAll(/--width=(\d+) --height=(\d+) --bit-depth=32/g)]
  assert.deepEqual(
    sides.map(([, width, height]) => `${width} ${height}`),
    ['256 256', '48 48', '32 32', '16 16'],
  )
})
