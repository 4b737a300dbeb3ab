import assert from 'node:assert/strict'
import { test } from 'node:test'
import { holdsText } from './savedText.ts'

test('a text counts as saved only where the whole of it was sent', () => {
  const text = 'Call Anna\non "Monday" & ask'
  const html = '<p>Call <b>Anna</b></p><p>on "Monday" &amp; ask</p>'
  const part = `--x\r\nContent-Disposition: form-data; name="note"\r\n\r\n${text}\r\n--x--`
  const form = String(new URLSearchParams({ id: '4', note: text }))
  for (const sent of [text, html, part, form, JSON.stringify({ id: 4, notes: [{ text }] })])
    assert.equal(holdsText(sent, text), true, sent)
  const earlier = JSON.stringify({ note: `${text} her` })
  for (const sent of [earlier, '{"note":"Call Anna"}', 'alive=1', ''])
    assert.equal(holdsText(sent, text), false, sent)
  assert.equal(holdsText('{"document":42}', '42'), false)
  assert.equal(holdsText('{"state":"…"}', '?!'), false)
})
