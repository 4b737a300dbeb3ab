import assert from 'node:assert/strict'
import { before, mock, test } from 'node:test'
import '../../test/support/quickScrypt.ts'
import { type Account, createAccount, simulate } from '../../test/support/syncWorld.ts'

/** With these, every disaster comes once. "1-200" takes longer than everybody can wait for, and "17" is a single life. */
const [first = 1, last = first] = (process.env.CORVELLA_SYNC_SEEDS ?? '1-22').split('-').map(Number)
const AT_A_TIME = 4

let account: Account
before(async () => {
  account = await createAccount()
  // Broken files and lost histories are reported, and here they are the rule.
  for (const name of ['warn', 'error'] as const) mock.method(console, name, () => {})
})

test('whatever happens, a user has the same on all computers in the end, and nothing is lost', async () => {
  const seeds = Array.from({ length: last - first + 1 }, (_, index) => first + index)
  const failures: string[] = []
  async function work(): Promise<void> {
    for (let seed = seeds.shift(); seed !== undefined; seed = seeds.shift()) {
      const { problems, log } = await simulate(seed, account)
      if (problems.length === 0) continue
      const story = first === last ? log : [`CORVELLA_SYNC_SEEDS=${seed} tells all that happened.`]
      failures.push([`Seed ${seed}`, ...problems, ...story].join('\n'))
    }
  }
  await Promise.all(Array.from({ length: AT_A_TIME }, work))
  assert.deepEqual(failures, [])
})
