import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { AwakeReason } from '../../messages/sleepingTabs.ts'
import { describe } from './feedback.ts'

const result = (slept: number, ...kept: AwakeReason[]) => ({
  slept: Array.from({ length: slept }, (_, index) => `slept ${index}`),
  kept: new Map(kept.map((reason, index) => [`kept ${index}`, reason])),
})

test('a run over several tabs names what the user can change, and how often', () => {
  const texts = [
    result(0),
    result(0, 'already asleep', 'on screen', 'internal page'),
    result(1),
    result(4, 'playing audio', 'unsaved input', 'playing audio', 'on screen'),
    result(0, 'playing audio', 'playing audio', 'unsaved input'),
  ].map(each => describe(each, false).text)
  assert.deepEqual(texts, [
    'No tabs could sleep.',
    'No tabs could sleep.',
    'Put 1 tab to sleep.',
    'Put 4 tabs to sleep (3 kept awake: playing audio x2, unsaved input).',
    'No tabs could sleep (3 kept awake: playing audio x2, unsaved input).',
  ])
})

test('a single tab that stays awake is an error with its reason', () => {
  assert.deepEqual(describe(result(1), true), {
    text: 'Tab put to sleep. Click it to wake it.',
    error: false,
  })
  const kept: [AwakeReason, string][] = [
    ['loading', 'still loading'],
    ['recently used', 'it was used recently'],
    ['error', 'page did not answer'],
  ]
  for (const [reason, words] of kept) {
    const feedback = describe(result(0, reason), true)
    assert.deepEqual(feedback, { text: `This tab was kept awake: ${words}.`, error: true })
  }
})

test('a request during another run is told to wait', () => {
  const text = 'Tabs are already being put to sleep. Try again in a moment.'
  for (const isSingle of [true, false]) {
    assert.deepEqual(describe({ ...result(0), isRefused: true }, isSingle), { text, error: false })
  }
})
