import { hostOf } from '../../../ext/addresses.ts'
import type { OtherConfig } from '../../../messages/agent.ts'

/** An address that was copied with the ending of Ollama's OpenAI-compatible API still reaches its own. */
const ollamaBase = (address: string) => address.replace(/\/+$/, '').replace(/\/(v1|api)$/, '')

/** What the paths of requests are appended to. */
export const serverAddress = ({ provider, baseUrl }: OtherConfig): string =>
  provider === 'ollama' ? ollamaBase(baseUrl) : baseUrl

export function checkBaseUrl(address: string): URL {
  if (!URL.canParse(address)) throw new Error('The server address is not a valid URL.')
  const url = new URL(address)
  if (!/^https?:$/.test(url.protocol))
    throw new Error('The server address must start with http:// or https://')
  return url
}

export const isLocalHost = (host: string): boolean => /^(localhost|127(\.\d+){3}|\[::1\])$/.test(host)

/** This computer or the user's own network, by the name alone. */
function isPrivateHost(name: string): boolean {
  const host = name.toLowerCase().replace(/^\[(.*)\]$/, '$1')
  // Four digits: "fc::1" is 00fc::1.
  if (host.includes(':')) return /^(::1$|f[cd][\da-f]{2}:|fe80:)/.test(host)
  if (!/^\d+(\.\d+){3}$/.test(host)) return /(^|\.)localhost$|\.local$/.test(host)
  const [first, second = 0] = host.split('.').map(Number)
  return (
    first === 127 ||
    first === 10 ||
    (first === 192 && second === 168) ||
    (first === 172 && second >= 16 && second <= 31) ||
    (first === 169 && second === 254) ||
    (first === 100 && second >= 64 && second <= 127)
  )
}

/** Why Private mode forbids a server, if it does. */
export function privateRefusal(baseUrl: string): string | undefined {
  const host = hostOf(baseUrl)
  if (isPrivateHost(host)) return undefined
  return `Private mode is on, so the AI must run on this computer or your own network (for example Ollama at http://localhost:11434). ${host || 'This address'} is on the internet. Change the server, or turn Private mode off.`
}
