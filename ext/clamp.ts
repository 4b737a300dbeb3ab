/** Where the limits cross, the smallest counts. */
export const clamp = (value: number, smallest: number, largest: number): number =>
  Math.max(Math.min(value, largest), smallest)
