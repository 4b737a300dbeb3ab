import { randomBytes, timingSafeEqual } from 'node:crypto'

/** With it a program shows that it may use one of the browser's own servers. */
export const makeToken = (): string => randomBytes(24).toString('hex')

export const bearer = (token: string): string => `Bearer ${token}`

/** How long the comparison takes tells nothing about the token. */
export function isBearerOf(authorization: unknown, token: string): boolean {
  if (typeof authorization !== 'string' || token === '') return false
  const given = Buffer.from(authorization)
  const wanted = Buffer.from(bearer(token))
  return given.length === wanted.length && timingSafeEqual(given, wanted)
}

/** What the settings of MCP apps hold about one server. */
export const serverEntry = (url: string, token: string) => ({
  type: 'http',
  url,
  headers: { Authorization: bearer(token) },
})
