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

/** Prints how long something takes. One time in twenty may be beyond the aim. */
export function reportTimes(what: string, times: readonly number[], aim: number): void {
  console.log(`${what}: median ${median(times).toFixed(1)} ms, worst ${Math.max(...times).toFixed(1)} ms`)
  report('  95th percentile', percentile(times, 95), aim, ' ms')
}

/** Times Corvella and Chromium in turn, so that whatever else the computer does slows both, and prints their ratio. */
export async function compareWithChromium(
  what: string,
  { runs, aim }: { runs: number; aim: number },
  timeCorvella: () => Promise<number>,
  timeChromium: () => Promise<number>,
): Promise<void> {
  // The first start makes the profile.
  await timeCorvella()
  await timeChromium()
  const corvella: number[] = []
  const chromium: number[] = []
  for (let run = 0; run < runs; run++) {
    corvella.push(await timeCorvella())
    chromium.push(await timeChromium())
  }
  console.log(
    `Corvella ${median(corvella).toFixed(0)} ms, Chromium ${median(chromium).toFixed(0)} ms (medians)`,
  )
  report(`${what} against Chromium`, median(corvella) / median(chromium), aim, ' times')
}
