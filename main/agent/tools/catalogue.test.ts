import assert from 'node:assert/strict'
import { test } from 'node:test'
import { checkInput, describeAction } from './catalogue.ts'

test('a call is refused for its first problem', () => {
  const cases: [string, unknown, string | null][] = [
    ['fly', {}, 'Unknown tool fly'],
    ['read_page', null, 'Tool input must be an object'],
    ['read_page', [], 'Tool input must be an object'],
    ['type_text', { extra: 1, id: null }, 'Missing required field "id"'],
    ['list_tabs', { constructor: 1 }, 'Unexpected field "constructor"'],
    ['click', { id: 3.5 }, '"id" must be an integer'],
    ['wait', { seconds: '1' }, '"seconds" must be a number'],
    ['new_tab', { url: null }, '"url" must be a string'],
    ['type_text', { press_enter: 'yes', id: 'x', text: '' }, '"press_enter" must be true or false'],
    ['scroll', { direction: 5 }, '"direction" must be a string'],
    ['scroll', { direction: 'left' }, '"direction" must be one of up, down'],
    ['type_text', { id: 0, text: '', press_enter: false }, null],
  ]
  for (const [name, input, problem] of cases) assert.equal(checkInput(name, input), problem)
})

test('a label is short, and there is one for any call', () => {
  assert.equal(describeAction('type_text', { text: 'x'.repeat(100) }), `Typing "${'x'.repeat(40)}"`)
  assert.equal(describeAction('search_history', null), 'Reading recent history')
  assert.equal(describeAction('mcp__other__tool', {}), 'mcp__other__tool')
})
