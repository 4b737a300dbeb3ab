import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isShown, type MenuEntry, type RightClick } from './menuModel.ts'

const PLAIN: RightClick = {
  pageURL: 'https://a.com/',
  frameURL: '',
  linkURL: '',
  srcURL: '',
  selectionText: '',
  mediaType: 'none',
  isEditable: false,
}

test('which right-clicks show an item', () => {
  const link = { linkURL: 'https://b.com/' }
  const cases: [item: MenuEntry, click: Partial<RightClick>, shown: boolean][] = [
    [{}, { frameURL: 'https://b.com/' }, true],
    [{}, link, false],
    [{}, { isEditable: true }, false],
    [{ contexts: ['all'] }, { mediaType: 'image' }, true],
    [{ contexts: ['action'] }, {}, false],
    [{ contexts: ['all'], targetUrlPatterns: ['https://c.com/*'] }, {}, true],
    [{ contexts: ['all'], targetUrlPatterns: ['https://c.com/*'] }, link, false],
    [{ documentUrlPatterns: ['https://b.com/*'] }, {}, false],
    [{ contexts: 7 }, {}, true],
  ]
  for (const [item, click, shown] of cases)
    assert.equal(isShown(item, { ...PLAIN, ...click }), shown, JSON.stringify([item, click]))
})
