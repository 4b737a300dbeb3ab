import assert from 'node:assert/strict'
import { test } from 'node:test'
import { COLORS, contrastFor } from './colors.ts'

test('only the two darkest profile colours get white text', () => {
  const dark = COLORS.filter(({ value }) => contrastFor(value) === '#fff').map(({ name }) => name)
  assert.deepEqual(dark, ['Classic Blue', 'Graphite'])
  assert.equal(contrastFor('navy'), '#000', 'what is no colour is drawn in the default one')
})
