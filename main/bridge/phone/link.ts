import { hostname } from 'node:os'
import { lanAddresses } from '../addresses.ts'
import { bridge, bridgeState, phoneAllowed } from '../state.ts'

const MAX_ADDRESSES = 8

/** What the phone needs to reach this computer. */
export interface PhoneLink {
  v: 1
  name: string
  port: number
  addresses: string[]
  token: string
}

export const computerName = (): string => hostname().slice(0, 100)

export function phoneLink(): PhoneLink | null {
  if (!phoneAllowed() || !bridgeState.isListening) return null
  const addresses = lanAddresses()
    .slice(0, MAX_ADDRESSES)
    .map(({ address }) => address)
  if (addresses.length === 0) return null
  return { v: 1, name: computerName(), port: bridge.port, addresses, token: bridge.phoneToken }
}

/** The link as the user copies it; empty when there is none. */
export function phoneCode(): string {
  const link = phoneLink()
  return link ? `corv-pc:${Buffer.from(JSON.stringify(link)).toString('base64url')}` : ''
}
