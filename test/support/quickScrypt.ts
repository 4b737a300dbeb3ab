import crypto from 'node:crypto'
import { syncBuiltinESMExports } from 'node:module'

/**
 * Makes passphrases cheap in this process. Each use of one costs a guesser, and a test with several computers, a second
 * and 128 MB.
 */
const { scrypt } = crypto
const quick = (...[password, salt, length, options, callback]: Parameters<typeof scrypt>) =>
  scrypt(password, salt, length, { ...options, N: 2 }, callback)
crypto.scrypt = quick as typeof scrypt
syncBuiltinESMExports()
