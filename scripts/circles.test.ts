import assert from 'node:assert/strict'
import { test } from 'node:test'
import { circles } from './circles.mjs'

test('features that need each other are found, over several files and also when one comes late', () => {
  const files = [
    ['main/main.ts', "import * as mail from './mail/index.ts'"],
    [
      'main/mail/index.ts',
      "import {\n  type Note,\n  notes,\n} from '../notes/list.ts'\nimport '../util/x.ts'",
    ],
    ['main/notes/list.ts', "import './store.ts'"],
    ['main/notes/store.ts', "const search = () => import('../search/index.ts')"],
    [
      'main/search/index.ts',
      "import type { Note } from '../notes/list.ts'\nexport { send } from '../mail/send.ts'",
    ],
    ['ui/mail/index.ts', "import '../notes/list.ts'"],
  ]
  assert.deepEqual(circles(files), [
    'main/mail/index.ts imports main/notes/list.ts',
    'main/notes/store.ts imports main/search/index.ts',
    'main/search/index.ts imports main/mail/send.ts',
  ])
  assert.deepEqual(circles(files.filter(([path]) => path !== 'main/search/index.ts')), [])
})
