import assert from 'node:assert/strict'
import { test } from 'node:test'
import { ALL_TOOLS, checkInput, describeAction, TOOLS } from './catalogue.ts'
import { type BridgeTool, corvBridgeTools } from './registry.ts'

const named = (name: string, more: Partial<BridgeTool> = {}): BridgeTool => ({
  tool: {
    name,
    description: '',
    input_schema: { type: 'object', properties: { count: { type: 'integer' } }, additionalProperties: false },
  },
  needsTab: false,
  run: async () => '',
  ...more,
})

test('a registered tool is listed last, checked and labelled, and no model of the panel gets it', () => {
  corvBridgeTools.register(named('count_sheep', { describe: ({ count }) => `Counting to ${count}` }))
  corvBridgeTools.register(named('sleep'))
  assert.deepEqual(
    ALL_TOOLS.slice(-2).map(({ name }) => name),
    ['count_sheep', 'sleep'],
  )
  assert.ok(!TOOLS.some(({ name }) => name === 'sleep'))
  assert.equal(checkInput('count_sheep', { count: 1.5 }), '"count" must be an integer')
  assert.equal(describeAction('count_sheep', { count: 3 }), 'Counting to 3')
  assert.equal(describeAction('sleep', {}), 'sleep')
})

test('a name must be well formed and free', () => {
  for (const name of ['a', 'Upper', '1st', 'a'.repeat(42)])
    assert.throws(() => corvBridgeTools.register(named(name)), /bad tool definition$/, name)
  corvBridgeTools.register(named('a'.repeat(41)))
  for (const name of ['read_page', 'a'.repeat(41)])
    assert.throws(() => corvBridgeTools.register(named(name)), new RegExp(`duplicate tool ${name}$`))
})
