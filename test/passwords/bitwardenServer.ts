import {
  createCipheriv,
  createHmac,
  generateKeyPairSync,
  pbkdf2Sync,
  randomBytes,
  randomUUID,
} from 'node:crypto'
import { writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { listen } from '../support/listen.ts'

/** As much of a Bitwarden server as its real command-line tool needs to sign in, unlock and list. */

export const ACCOUNT = {
  email: 'ada@example.com',
  password: 'bitwarden-master',
  clientID: `user.${randomUUID()}`,
  clientSecret: 'api-key-secret',
}
const ITERATIONS = 600_000

export type VaultItem = [uri: string, username: string | null, password: string | null]

const hmac = (key: Buffer, ...parts: (Buffer | string)[]) =>
  parts.reduce((mac, part) => mac.update(part), createHmac('sha256', key)).digest()

function encrypt(key: Buffer, plain: Buffer | string): string {
  const iv = randomBytes(16)
  const cipher = createCipheriv('aes-256-cbc', key.subarray(0, 32), iv)
  const data = Buffer.concat([cipher.update(plain), cipher.final()])
  return `2.${[iv, data, hmac(key.subarray(32), iv, data)].map(part => part.toString('base64')).join('|')}`
}

const token = (claims: object) =>
  [{ alg: 'none' }, claims, ''].map(part => Buffer.from(JSON.stringify(part)).toString('base64url')).join('.')

/** Also points the tool, whose data lies in `folder`, to itself: its own command for that would call the real one. */
export async function openBitwardenServer(folder: string, items: VaultItem[]): Promise<{ close(): void }> {
  const { email } = ACCOUNT
  const id = randomUUID()
  const masterKey = pbkdf2Sync(ACCOUNT.password, email, ITERATIONS, 32, 'sha256')
  const passwordHash = pbkdf2Sync(masterKey, ACCOUNT.password, 1, 32, 'sha256').toString('base64')
  const userKey = randomBytes(64)
  const key = encrypt(Buffer.concat([hmac(masterKey, 'enc\x01'), hmac(masterKey, 'mac\x01')]), userKey)
  const pair = generateKeyPairSync('rsa', { modulusLength: 2048 })
  const privateKey = encrypt(userKey, pair.privateKey.export({ type: 'pkcs8', format: 'der' }))
  const hide = (words: string | null) => words && encrypt(userKey, words)

  const vault = {
    profile: {
      id,
      email,
      key,
      privateKey,
      securityStamp: 'stamp',
      organizations: [],
      providers: [],
      providerOrganizations: [],
    },
    ciphers: items.map(([uri, username, password]) => ({
      id: randomUUID(),
      type: 1,
      name: hide(uri),
      login: { username: hide(username), password: hide(password), uris: [{ uri: hide(uri) }] },
      revisionDate: new Date().toISOString(),
    })),
    folders: [],
    collections: [],
    sends: [],
    policies: [],
  }

  function route(path: string, body: string): [status: number, body: unknown] {
    switch (path) {
      case '/identity/connect/token':
        if (new URLSearchParams(body).get('client_secret') !== ACCOUNT.clientSecret)
          return [400, { error: 'invalid_client' }]
        return [
          200,
          {
            access_token: token({ sub: id, email, exp: Math.round(Date.now() / 1000) + 3600 }),
            expires_in: 3600,
            Key: key,
            PrivateKey: privateKey,
            Kdf: 0,
            KdfIterations: ITERATIONS,
            UserDecryptionOptions: { HasMasterPassword: true },
          },
        ]
      case '/api/sync':
        return [200, vault]
      case '/api/config':
        return [200, {}]
      case '/api/accounts/revision-date':
        return [200, Date.now()]
      case '/api/accounts/verify-password':
        return [JSON.parse(body).masterPasswordHash === passwordHash ? 200 : 400, {}]
      default:
        return [404, {}]
    }
  }

  const server = createServer(async (request, response) => {
    const [status, body] = route(request.url?.split('?')[0] ?? '', await text(request))
    response.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(body))
  })
  const { port, close } = await listen(server)
  const urls = { base: `http://127.0.0.1:${port}` }
  const state = { stateVersion: 70, global_environment_environment: { region: 'Self-hosted', urls } }
  writeFileSync(join(folder, 'data.json'), JSON.stringify(state))
  return {
    close,
  }
}
