import { serviceAddress } from '../../util/serviceAddress.ts'

/** The origin of the password vault's server, when a safe one is set. None comes with the browser. */
export const lockhavenUrl = (address = process.env.LOCKHAVEN_URL): string | undefined =>
  serviceAddress(address)?.origin
