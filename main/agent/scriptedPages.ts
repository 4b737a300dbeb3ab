import type { PageView } from '../../platform/pages/pageView.ts'

/** Pages in which the model's code has run. It may still be there, waiting for a password. */
export const jsRanSinceLoad = new WeakSet<PageView>()
