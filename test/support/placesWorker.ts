/** The worker's program straight from its source, for tests. */
export const sourceWorker = new URL(
  `data:text/javascript,${encodeURIComponent(`
    import { register } from '${import.meta.resolve('tsx/esm/api')}'
    register()
    await import('${new URL('../../main/places/worker.ts', import.meta.url)}')`)}`,
)
