import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

/** A stand-in for 1Password's tool, which needs a real account. It refuses every command line but the known ones. */

const { OP_DEVICE, OP_SECRET_KEY, STAND_IN_VERSION = '2.10.0', HOME } = process.env
const SESSION = 'session-of-the-stand-in'
const PASSWORD = 'one-master'
const account = join(HOME, 'op-account')
const declined = join(HOME, 'op-integration-declined')

const login = (href, fields) => ({
  urls: [{ href: 'https://blog.localhost' }, { primary: true, href }],
  fields: Object.entries(fields).map(([label, value]) => ({ label, value })),
})
const ITEMS = [
  login('https://www.shop.localhost/in', { username: 'ada', password: 'from-1password' }),
  login('https://shop.localhost', { username: 'without a password' }),
  login('https://admin.shop.localhost', { username: 'root', password: 'of another host' }),
  {},
]

function fail(words) {
  console.error(`[ERROR] ${words}`)
  process.exit(1)
}

const input = readFileSync(0, 'utf8')
const line = process.argv.slice(2).join(' ')
const session = `--session=${SESSION} --format=json`
const wanted = new RegExp(`^item get (\\d) ${session}$`).exec(line)

if (line === '--version') console.log(STAND_IN_VERSION)
else if (line === 'whoami') {
  if (input === 'n\n') writeFileSync(declined, '')
  fail(
    existsSync(declined) ? 'not signed in' : 'Would you like to turn on the 1Password app integration? [Y/n]',
  )
} else if (!/^[a-z\d]{26}$/.test(OP_DEVICE)) fail('no device id')
else if (!existsSync(declined)) fail('the question about the app is still open')
else if (line === 'signout') fail('not signed in')
else if (/^account add --address \S+ --email \S+ --shorthand zuli-autofill --signin --raw$/.test(line)) {
  if (input !== PASSWORD || OP_SECRET_KEY !== 'A3-SECRET-KEY') fail('<b>invalid</b> credentials\n')
  writeFileSync(account, OP_DEVICE)
  console.log(SESSION)
} else if (line === 'signin --raw --account zuli-autofill') {
  if (!existsSync(account)) fail('No accounts configured for use with 1Password CLI.')
  if (input !== PASSWORD || readFileSync(account, 'utf8') !== OP_DEVICE) fail('401: Unauthorized')
  console.log(SESSION)
} else if (line === `item list --categories login ${session}`) {
  console.log(JSON.stringify(ITEMS.map(({ urls }, index) => ({ id: String(index), urls }))))
} else if (wanted) console.log(JSON.stringify(ITEMS[wanted[1]]))
else fail(`unknown command: ${line}`)
