import { join, relative } from 'node:path'
import { root } from './process.mjs'

/**
 * Options with which each `import()` of a program gets a file of its own, and all that the start needs stays in one.
 * By itself esbuild cuts the start's code into a piece for every set of late modules that shares some of it, and the
 * start would have dozens to fetch. So each late module is made to depend on the whole of `entry`.
 */
export function splitting(entry) {
  const plugin = {
    name: 'late',
    setup({ onResolve, onLoad }) {
      onResolve({ filter: /^\./ }, ({ kind, path, resolveDir }) =>
        kind === 'dynamic-import'
          ? { namespace: 'late', path: relative(root, join(resolveDir, path)) }
          : undefined,
      )
      onLoad({ filter: /./, namespace: 'late' }, ({ path }) => ({
        contents: `import './${entry}'; export * from ${JSON.stringify(`./${path}`)}`,
        resolveDir: root,
      }))
    },
  }
  return { splitting: true, plugins: [plugin] }
}
