/**
 * Rewrites the large filter list:
 *
 *     npx tsx ext/filterLists/update.ts [--debian]
 *
 * It asks the lists' publisher first, unless it is told to take Debian's copy.
 */
import { fileURLToPath } from 'node:url'
import { EASYLIST } from './names.ts'
import { fromDebian, fromPublisher, updateEasylist } from './updateEasylist.ts'

const sources = process.argv.includes('--debian') ? [fromDebian] : [fromPublisher(), fromDebian]
try {
  await updateEasylist(fileURLToPath(new URL(EASYLIST, import.meta.url)), sources)
} catch (error) {
  console.error(`The lists of ads and trackers could not be fetched (${(error as Error).message}).`)
  process.exitCode = 1
}
