import assert from 'node:assert/strict'
import { test } from 'node:test'
import { readCommands, withCommand } from './commandList.ts'

const command = (phrase: string, redirect = '') => ({ phrase, snippet: '', redirect })

test('an edited command takes the place of its old form and of the one whose phrase it takes', () => {
  const list = [command('a'), command('b'), command('c')]
  const phrases = (phrase: string, saved: string) =>
    withCommand(list, command(phrase), saved).map(each => each.phrase)
  assert.deepEqual(phrases('a', 'a'), ['b', 'c', 'a'])
  assert.deepEqual(phrases('b', 'a'), ['c', 'b'])
  assert.deepEqual(phrases('d', ''), ['a', 'b', 'c', 'd'])
})

test('what is no command in the stored list is left out', () => {
  assert.deepEqual(readCommands([{ phrase: 'gh', redirect: 3 }, null, 'x', []]), [command('gh')])
  assert.deepEqual(readCommands('x'), [])
})
