const SHORTEST = 8

/** The sync passphrase protects all that is synced, and is counted as it is used: in its composed form. */
export const isTooShort = (passphrase: string): boolean => [...passphrase.normalize('NFKC')].length < SHORTEST
