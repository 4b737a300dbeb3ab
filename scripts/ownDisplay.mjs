import { isMainThread } from 'node:worker_threads'
import { useVirtualDisplay } from './display.mjs'

/** Loaded before each end-to-end test file: files run side by side, and a display has only one focused window. */
if (process.env.NODE_TEST_CONTEXT && isMainThread) await useVirtualDisplay()
