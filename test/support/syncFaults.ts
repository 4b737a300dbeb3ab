import type { Intervention, KeyRecord, Reply, SyncRequest, SyncServer } from './syncServer.ts'

/** What goes wrong between a computer and its sync server, each for `server.intervene`. */
export const faults = {
  status:
    (status: number, body: unknown = { error: 'Out of order' }, headers = {}): Intervention =>
    () => ({ status, body, headers }),
  /** A hotel's network answers in place of the server. */
  html: (status = 200): Intervention =>
    faults.status(status, '<!doctype html><title>Welcome</title><h1>Log in</h1>'),
  noConnection: (): never => {
    throw new Error('No connection')
  },
  /** The server has done what it was asked, but nobody learns of it. */
  lostAnswer: (_: SyncRequest, answer: () => Reply): never => {
    answer()
    throw new Error('The connection broke')
  },
  /** The answer is ready but comes only after this. */
  held:
    (until: Promise<unknown>): Intervention =>
    async (_, answer) => {
      const reply = answer()
      await until
      return reply
    },
} satisfies Record<string, Intervention | ((...args: never[]) => Intervention)>

interface PulledRow {
  id: string
  ciphertext: string
  deleted: boolean
  rev: number
}

interface PulledPage {
  items: PulledRow[]
  next: number | null
  latest: number
  reset: boolean
  purged_rev: number
}

const altersPages =
  (alter: (page: PulledPage) => Partial<PulledPage>): Intervention =>
  ({ method, url }, answer) => {
    const reply = answer()
    if (method !== 'GET' || !url.pathname.endsWith('/items') || reply.status !== 200) return reply
    const page = reply.body as PulledPage
    return { ...reply, body: { ...page, ...alter(page) } }
  }

const altersRows = (
  alter: (row: PulledRow, index: number, rows: PulledRow[]) => Partial<PulledRow>,
): Intervention =>
  altersPages(({ items }) => ({
    items: items.map((row, index) => ({ ...row, ...alter(row, index, items) })),
  }))

const answersKeys =
  (change: (keys: KeyRecord) => KeyRecord): Intervention =>
  ({ method, url }, answer) => {
    const reply = answer()
    if (method !== 'GET' || !url.pathname.endsWith('/keys') || reply.status !== 200) return reply
    return { ...reply, body: change(reply.body as KeyRecord) }
  }

/** What a dishonest or broken server tells, each for `server.intervene`. */
export const lies = {
  /** Every row has the content of its neighbour. */
  swappedRows: altersRows((_, index, rows) => ({ ciphertext: rows.at(index - 1)!.ciphertext })),
  alteredRows: altersRows(({ ciphertext }) => {
    const bytes = Buffer.from(ciphertext, 'base64')
    bytes[20]! ^= 1
    return { ciphertext: bytes.toString('base64') }
  }),
  /** Rows come back as they were before their last change. */
  replayedRows: ({ replaced }: SyncServer) =>
    altersRows(({ id }) => {
      const { ciphertext, deleted } = replaced.rows.get(id) ?? {}
      return ciphertext === undefined ? {} : { ciphertext, deleted }
    }),
  /** Live rows pass for deleted ones, and deleted ones for live. */
  falseDeletions: altersRows(({ deleted }) => ({ deleted: !deleted })),
  missingRows: altersPages(() => ({ items: [] })),
  /** With `purgedRev`, deletions are said to be forgotten. */
  falseReset: (purgedRev = 0) => altersPages(() => ({ reset: true, purged_rev: purgedRev })),
  endlessNext: altersPages(({ items }) => ({ next: items.at(-1)?.rev ?? 0 })),
  /** The key record of an earlier passphrase. */
  oldKeys: ({ replaced }: SyncServer) => answersKeys(keys => replaced.keys.at(-1) ?? keys),
  /** Settings with which a passphrase would be guessed in no time. */
  weakKeys: answersKeys(keys => ({ ...keys, kdf_params: { N: 1024, r: 8, p: 1 } })),
}
