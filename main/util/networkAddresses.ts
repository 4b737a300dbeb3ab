import { networkInterfaces } from 'node:os'

export interface LanAddress {
  /** Of the network adapter. */
  name: string
  address: string
}

export type Adapters = ReturnType<typeof networkInterfaces>

/** The IPv4 addresses that this computer has in its networks, in the system's order. */
export const networkAddresses = (adapters: Adapters = networkInterfaces()): LanAddress[] =>
  Object.entries(adapters).flatMap(([name, entries = []]) =>
    entries
      .filter(({ family, internal }) => family === 'IPv4' && !internal)
      .map(({ address }) => ({ name, address })),
  )
