import { existsSync } from 'node:fs'
import { readdir, readFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import path from 'node:path'

const root = path.join(import.meta.dirname, '..')
const folders = ['ui', 'pages', 'reader', 'ext/appearance']

const base = `.i {
  display: inline-block;
  flex: none;
  width: 16px;
  height: 16px;
  background: currentcolor;
  mask: var(--icon) center / contain no-repeat;
}
@media (forced-colors: active) {
  .i { background: CanvasText; forced-color-adjust: none; }
}
`

/**
 * The style sheet of the interface's icons, `<i class="i carbon:close" aria-hidden="true"></i>`. It holds the
 * ones whose whole name, `carbon:` included, stands in the source of the window or of an internal page.
 */
export async function buildIcons() {
  const { icons } = createRequire(import.meta.url)('@iconify-json/carbon/icons.json')
  const rules = []
  for (const [name, file] of [...(await usedNames())].sort()) {
    const icon = icons[name]
    if (!icon) throw new Error(`${file} uses carbon:${name}, which is no icon of the Carbon set.`)
    const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 32 32">${icon.body}</svg>`
    rules.push(`.carbon\\:${name} { --icon: url("data:image/svg+xml,${encodeURIComponent(svg)}"); }\n`)
  }
  return base + rules.join('')
}

/** Each name with a file that uses it. */
async function usedNames() {
  const names = new Map()
  for (const folder of folders.filter(folder => existsSync(path.join(root, folder)))) {
    for (const file of await readdir(path.join(root, folder), { recursive: true })) {
      if (!/\.(ts|html)$/.test(file) || file.endsWith('.test.ts')) continue
      const text = await readFile(path.join(root, folder, file), 'utf8')
      for (const [, name] of text.matchAll(/\bcarbon:([a-z0-9]+(?:-[a-z0-9]+)*)/g)) {
        names.set(name, path.join(folder, file))
      }
    }
  }
  return names
}
