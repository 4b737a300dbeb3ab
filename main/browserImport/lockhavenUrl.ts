import { serviceAddress } from '../util/serviceAddress.ts'

/** The password vault's address, when a safe one is set. */
export const lockhavenUrl = (address = process.env.LOCKHAVEN_URL): string | undefined =>
  serviceAddress(address)?.href
