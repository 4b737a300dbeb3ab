/** A module that plugs a feature into the main process. */
interface Feature {
  /** Registers messages and listeners. The first window waits for it: what takes time comes with the first use. */
  initialize(): void | Promise<void>
  /** There is no browser without it. */
  isVital?: boolean
}

export type Features = Record<string, Feature>

/** Starts one after the other. One that fails must not take the others with it. */
export async function startFeatures(features: Features): Promise<void> {
  for (const [name, feature] of Object.entries(features)) {
    try {
      await feature.initialize()
    } catch (error) {
      if (feature.isVital) throw error
      console.error(`${name} did not start:`, error)
    }
  }
}
