import { dirname, join } from 'node:path/posix'

const FEATURE = /^\w+\/\w+(?=\/)/
/** Types are gone when the program runs: they bind no feature to another. */
const IMPORTS = /^(?:import|export) (?!type )(?:[^';]+ from )?'(\.[^']+)'|\bimport\('(\.[^']+)'\)/gm

const featureOf = path => FEATURE.exec(path)?.[0]

/** The imports that let features need each other, in whichever order one reads them. Files are [path, text]. */
export function circles(files) {
  let between = files.flatMap(([path, text]) =>
    [...text.matchAll(IMPORTS)]
      .map(([, atStart, later]) => ({ path, imported: join(dirname(path), atStart ?? later) }))
      .map(each => ({ ...each, from: featureOf(path), to: featureOf(each.imported) }))
      .filter(({ from, to }) => from && to && from !== to),
  )
  // Whoever needs nobody, or is needed by nobody, is in no circle.
  for (let count = 0; count !== between.length; ) {
    count = between.length
    const needing = new Set(between.map(({ from }) => from))
    const needed = new Set(between.map(({ to }) => to))
    between = between.filter(({ from, to }) => needing.has(to) && needed.has(from))
  }
  return between.map(({ path, imported }) => `${path} imports ${imported}`)
}
