import { join, relative } from 'node:path'
import { root } from './process.mjs'

/**
 * Options with which each `import()` of a program gets a file of its own, and all that the start needs stays in one.
 * By itself esbuild cuts the start's code into a piece for every set of late modules that shares some of it, and the
 * start would have dozens to fetch. So each late module is made to depend on the whole of the start.
 *
 * A start in several steps, each of which fetches the next one with `import()`, has a file for each of them.
 */
export function splitting(...steps) {
  const plugin = {
    name: 'late',
    setup({ onResolve, onLoad }) {
      onResolve({ filter: /^\./ }, ({ kind, path, resolveDir }) =>
        kind === 'dynamic-import'
          ? { namespace: 'late', path: relative(root, join(resolveDir, path)) }
          : undefined,
      )
      onLoad({ filter: /./, namespace: 'late' }, ({ path }) => {
        const before = steps.includes(path) ? steps.slice(0, steps.indexOf(path)) : steps
        const imports = before.map(step => `import './${step}'`).join('\n')
        return { contents: `${imports}\nexport * from ${JSON.stringify(`./${path}`)}`, resolveDir: root }
      })
    },
  }
  return { splitting: true, plugins: [plugin] }
}
