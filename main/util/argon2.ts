export interface Argon2Cost {
  /** In KiB. */
  memory: number
  iterations: number
  parallelism: number
}

/** The library's name for it is a constant enum, which exists only as a type. */
const ARGON2ID = 2

/** 32 bytes, computed off the main thread. */
export async function argon2id(secret: string, salt: Buffer, cost: Argon2Cost): Promise<Buffer> {
  const { hashRaw } = await import('@node-rs/argon2')
  return hashRaw(secret, {
    algorithm: ARGON2ID,
    salt,
    memoryCost: cost.memory,
    timeCost: cost.iterations,
    parallelism: cost.parallelism,
    outputLen: 32,
  })
}
