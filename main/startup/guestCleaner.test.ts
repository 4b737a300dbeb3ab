import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { existsSync, mkdirSync, mkdtempSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { runGuestCleaner } from './guestCleaner.ts'

// Elsewhere, the start of another test's browser would sweep these folders away.
process.env.TMPDIR = mkdtempSync(join(tmpdir(), 'cleaner-'))

const guestFolder = () => join(tmpdir(), `corvella-guest-${randomBytes(4).toString('hex')}`)

test("the cleaner waits for the guest's end, and removes nothing but a guest's own folder", async () => {
  const guest = spawn(process.execPath, ['-e', 'process.stdin.resume()'])
  const [own, link, other] = [guestFolder(), guestFolder(), mkdtempSync(join(tmpdir(), 'other-'))]
  mkdirSync(join(own, 'data'), { recursive: true })
  symlinkSync(other, link)

  const cleaning = runGuestCleaner([String(guest.pid), own])
  assert.equal(await runGuestCleaner(['0', other]), 1)
  // By the end of this one the first has looked once.
  assert.equal(await runGuestCleaner(['0', link]), 0)
  assert.deepEqual([own, link, other].map(existsSync), [true, true, true])

  guest.kill()
  assert.equal(await cleaning, 0)
  assert.equal(existsSync(own), false)
})
