import assert from 'node:assert/strict'
import { test } from 'node:test'
import { ollamaBillions, ollamaNote, ollamaUsable } from './ollama.ts'

test('a model’s size is read in billions', () => {
  const cases: [size: string, billions: number][] = [
    ['8.3B', 8.3],
    ['500M', 0.5],
    ['1.2T', 1200],
    ['7 b', 7],
    ['13', 13],
    ['7000000K', 7],
    ['large', 0],
    ['', 0],
  ]
  for (const [size, billions] of cases) assert.equal(ollamaBillions(size), billions, size)
})

test('only large models are offered, and the others are named', () => {
  const sizes: Record<string, string> = { small: '3B', old: '6.7B', seven: '7B', big: '13B', odd: '' }
  const models = Object.entries(sizes).map(([name, size]) => ({ name, size, running: name === 'big' }))
  const hidden = ' Hidden because they are under 7B: small (3B), old (6.7B), odd (size unknown).'
  assert.deepEqual(
    ollamaUsable(models).map(({ name }) => name),
    ['seven', 'big'],
  )
  assert.equal(ollamaNote(models, 'big').text, `big (13B). Loaded in memory now.${hidden}`)
  assert.match(ollamaNote(models, 'seven').text, /^seven \(7B\)\. Ollama loads it on the first reply/)
  assert.deepEqual(ollamaNote([], ''), {
    text: 'Ollama has no models yet. See the steps below.',
    isError: false,
  })
  assert.ok(ollamaNote(models.slice(0, 1), 'small').isError)
})
