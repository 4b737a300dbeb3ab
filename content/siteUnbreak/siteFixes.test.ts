import assert from 'node:assert/strict'
import { test } from 'node:test'
import { applySiteFixes } from './siteFixes.ts'

/** Names what has become different in a page of this host. */
function fixesOn(hostname: string): string[] {
  const found: string[] = []
  const open = () => null
  const page = { open, chrome: {} }
  const getUserMedia = async () => {
    found.push('media')
    return { getTracks: () => [] }
  }
  Object.assign(globalThis, { window: page, open })
  Object.defineProperty(globalThis, 'navigator', {
    value: { mediaDevices: { getUserMedia } },
    configurable: true,
  })
  applySiteFixes(hostname)
  if ('runtime' in page.chrome) found.push('runtime')
  if (page.open !== open) found.push(page.open === null ? 'no open' : 'own open')
  return found
}

test('each fix acts on its own hosts only', () => {
  const cases = {
    'google.com': ['runtime'],
    'mail.google.com': ['runtime'],
    'hangouts.google.com': [],
    'drive.google.com': ['own open'],
    'calendar.google.com': ['runtime', 'no open'],
    'meet.google.com': ['media', 'runtime'],
    'notgoogle.com': [],
    'meet.google.com.evil.example': [],
  }
  for (const [hostname, fixes] of Object.entries(cases)) assert.deepEqual(fixesOn(hostname), fixes, hostname)
})
