import { hostOf } from '../../../ext/addresses.ts'
import type { OtherConfig } from '../../../messages/agent.ts'
import { isPrivateAddress } from '../../util/privateAddress.ts'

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
  return isPrivateAddress(host) || /(^|\.)localhost$|\.local$/.test(host)
}

/** Why Private mode forbids a server, if it does. */
export function privateRefusal(baseUrl: string): string | undefined {
  const host = hostOf(baseUrl)
  if (isPrivateHost(host)) return undefined
  return `Private mode is on, so the AI must run on this computer or your own network (for example Ollama at http://localhost:11434). ${host || 'This address'} is on the internet. Change the server, or turn Private mode off.`
}
