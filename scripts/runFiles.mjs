import { statSync } from 'node:fs'
import { run } from 'node:test'
import { spec } from 'node:test/reporters'

/**
 * Runs test files as `node --test` does, but for their order: the largest come first, so that no long one is left for
 * the end, where it would run alone.
 */
const [atATime, minutesEach, ...files] = process.argv.slice(2)
const size = file => statSync(file).size

run({
  files: files.sort((one, other) => size(other) - size(one)),
  concurrency: Number(atATime),
  timeout: Number(minutesEach) * 60_000,
  // A browser that a failed test left open must not hold up its file.
  forceExit: true,
})
  .on('test:fail', () => {
    process.exitCode = 1
  })
  .compose(new spec())
  .pipe(process.stdout)
