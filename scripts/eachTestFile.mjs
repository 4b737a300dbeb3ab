import { constants, setPriority } from 'node:os'
import { isMainThread } from 'node:worker_threads'
import { useVirtualDisplay } from './display.mjs'
import { emptyHome } from './isolation.mjs'

/** Loaded before each test file. Files run side by side, and a display has only one focused window. */
if (process.env.NODE_TEST_CONTEXT && isMainThread && process.argv[1]?.endsWith('.test.ts')) {
  Object.assign(process.env, emptyHome())
  const evidence = process.env.CORVELLA_TEST_EVIDENCE
  if (evidence) {
    if (process.platform === 'linux') await useVirtualDisplay()
    const { keepEvidenceIn } = await import('../test/support/evidence.ts')
    keepEvidenceIn(evidence)
  } else {
    // Beside it, real keys and clicks may be on their way to a browser.
    setPriority(constants.priority.PRIORITY_BELOW_NORMAL)
  }
}
