import assert from 'node:assert/strict'
import { test } from 'node:test'
import { filtersFor } from './fileInput.ts'

const cases: [accept: string, extensions: string[] | undefined][] = [
  ['', undefined],
  ['.PNG, image/gif,.png', ['png', 'gif']],
  ['application/pdf', ['pdf']],
  ['.png,application/x-unheard-of', undefined],
]

for (const [accept, extensions] of cases) {
  test(`a file input that accepts "${accept}"`, () => {
    assert.deepEqual(filtersFor(accept)[0]?.extensions, extensions)
  })
}
