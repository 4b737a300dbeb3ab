export const median = (values: readonly number[]): number => percentile(values, 50)

export function percentile(values: readonly number[], share: number): number {
  const sorted = [...values].sort((a, b) => a - b)
  return sorted[Math.min(sorted.length - 1, Math.floor((sorted.length * share) / 100))] ?? Number.NaN
}

/** Prints a figure beside its aim. */
export function report(what: string, value: number, aim: number, unit: string): void {
  const verdict = value <= aim ? 'within' : 'over'
  console.log(`${what}: ${value.toFixed(value < 10 ? 2 : 0)}${unit}, ${verdict} the aim of ${aim}${unit}`)
}
