import { statSync } from 'node:fs'
import { run } from 'node:test'
import { spec } from 'node:test/reporters'

/**
 * Runs test files as `node --test` does, but for their order: those that should take longest come first, so that none of
 * them is left for the end, where it would run alone.
 */
const [atATime, minutesEach, ...files] = process.argv.slice(2)
/** A replay pauses at each of its steps. */
const expectedTime = file => statSync(file).size * (file.startsWith('test/skills/') ? 2 : 1)

run({
  files: files.sort((one, other) => expectedTime(other) - expectedTime(one)),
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
