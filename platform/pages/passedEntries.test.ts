import assert from 'node:assert/strict'
import { test } from 'node:test'
import { PassedEntries } from './passedEntries.ts'

/** A tab as the engine tells of it. */
function openTab() {
  const passed = new PassedEntries()
  const entries: { id: number; url: string; transitionType: 'link' | 'typed' }[] = []
  let active = -1
  let lastId = 0
  const add = (url: string, transitionType: 'link' | 'typed') => {
    entries.splice(++active, entries.length, { id: ++lastId, url, transitionType })
  }
  const steps = {
    type(url: string) {
      add(url, 'typed')
      passed.onDocument(url)
    },
    lead(url: string) {
      passed.onPageAdds()
      add(url, 'link')
      passed.onDocument(url)
    },
    push(url: string) {
      passed.onPageAdds()
      add(url, 'link')
      passed.onAddress(url)
    },
    /** From a document in which no script of ours is heard. */
    follow(url: string) {
      add(url, 'link')
      passed.onDocument(url)
    },
    click: () => passed.onUserActs(),
    reload: () => passed.onDocument(entries[active]!.url),
    back() {
      const { id, url } = entries[--active]!
      passed.onUserGoes(id)
      passed.onAddress(url)
    },
  }
  return {
    act(step: string) {
      const [name, url = ''] = step.split(' ')
      steps[name as keyof typeof steps](url)
    },
    look: () => passed.look(active, entries),
    passed: () => entries.filter(({ id }) => passed.has(id)).map(({ url }) => url),
  }
}

// As the button of plain Chromium does it.
const cases: [name: string, steps: string[], passed: string[]][] = [
  ['what a page adds by itself', ['push a1', 'push a2'], ['a', 'a1']],
  ['nothing that the user has clicked for', ['click', 'push a1', 'push a2'], []],
  ['nothing of a page that was clicked later', ['push a1', 'push a2', 'click'], []],
  ['a page that answers a step back', ['click', 'push a1', 'push a2', 'back', 'push a3'], ['a', 'a1']],
  ['a page that was clicked before its reload', ['click', 'push a1', 'reload', 'push a2'], ['a', 'a1']],
  ['pages that lead on', ['lead b', 'lead c'], ['a', 'b']],
  ['only the page that leads on', ['click', 'lead b', 'lead c'], ['b']],
  ['no page that was left for a typed address', ['type b', 'type c'], []],
  ['no page whose clicks are not heard', ['follow b', 'follow c'], []],
]

for (const [name, steps, expected] of cases) {
  test(`Back passes ${name}`, () => {
    const tab = openTab()
    for (const step of ['type start', 'type a', ...steps]) {
      tab.act(step)
      tab.look()
    }
    assert.deepEqual(tab.passed(), expected)
  })
}
