import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isPressed, ownedKeys, type PressedKey } from './combination.ts'

const press = (key: string, held = '', code = ''): PressedKey => ({
  key,
  code,
  alt: held.includes('a'),
  shift: held.includes('s'),
  control: held.includes('c'),
  meta: held.includes('m'),
})

test('a combination is pressed with exactly its own modifiers', () => {
  const cases: [combination: string, pressed: PressedKey, isSo: boolean, plain?: string][] = [
    ['mod+t', press('t', 'c'), true],
    ['mod+t', press('T', 'cs'), false],
    ['shift+mod+t', press('T', 'cs'), true],
    ['mod+t', press('t', 'm'), false],
    ['shift+mod+9', press('(', 'cs', 'Digit9'), true, '9'],
    ['shift+mod+9', press('(', 'cs', 'Digit9'), false],
    ['option+mod+shift+left', press('ArrowLeft', 'acs'), true],
    ['shift+esc', press('Escape', 's'), true],
    ['esc', press('Escape', 's'), false],
    ['mod+plus', press('+', 'c'), true],
    ['mod+plus', press('=', 'c'), false],
    // The modifier's own press holds nothing else.
    ['ctrl', press('Control', 'c'), true],
    ['mod+t', press('Control', 'c'), false],
    ['ctrl+mod+t', press('t', 'c'), false],
  ]
  for (const [combination, pressed, isSo, plain] of cases) {
    assert.equal(isPressed(combination, pressed, false, plain), isSo, `${combination} by ${pressed.key}`)
  }
  assert.equal(isPressed('mod+t', press('t', 'm'), true), true)
  assert.equal(isPressed('ctrl+tab', press('Tab', 'c'), true), true)
})

test('pages keep the keys that they type, send and close with', () => {
  const keys = [
    'mod+enter',
    'esc',
    'a',
    'shift+a',
    'mod+left',
    'mod+u',
    'option+mod+left',
    'f5',
    'shift+mod+t',
  ]
  assert.deepEqual(ownedKeys(keys, false), [
    { key: 'arrowleft', alt: true, control: true },
    { key: 'f5' },
    { key: 't', shift: true, control: true },
  ])
  assert.deepEqual(ownedKeys(['mod+t'], true), [{ key: 't', meta: true }])
})
