import { existsSync } from 'node:fs'
import { readdir, readFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import path from 'node:path'
import svgpath from 'svgpath'

const root = path.join(import.meta.dirname, '..')
const folders = ['ui', 'pages', 'reader', 'ext/appearance']

const base = `.i {
  display: inline-block;
  flex: none;
  width: 16px;
  height: 16px;
}
.i::before {
  display: block;
  height: 100%;
  background: currentcolor;
  clip-path: var(--icon);
  content: "";
}
@media (forced-colors: active) {
  .i::before { background: CanvasText; forced-color-adjust: none; }
}
`

/** The width and height of Carbon's icons. */
const SIZE = 32

const percent = value => `${Number(((value / SIZE) * 100).toFixed(2))}%`
const point = (x, y) => `${percent(x)} ${percent(y)}`

/** How CSS writes the commands of a path, which are absolute here. */
const COMMANDS = {
  M: (x, y) => `move to ${point(x, y)}`,
  L: (x, y) => `line to ${point(x, y)}`,
  H: x => `hline to ${percent(x)}`,
  V: y => `vline to ${percent(y)}`,
  C: (x1, y1, x2, y2, x, y) => `curve to ${point(x, y)} with ${point(x1, y1)} / ${point(x2, y2)}`,
  Q: (x1, y1, x, y) => `curve to ${point(x, y)} with ${point(x1, y1)}`,
  A: (rx, ry, angle, isLarge, isClockwise, x, y) =>
    `arc to ${point(x, y)} of ${point(rx, ry)}${isClockwise ? ' cw' : ''}${isLarge ? ' large' : ''}${angle ? ` rotate ${angle}deg` : ''}`,
  Z: () => 'close',
}

function circlePath({ cx, cy, r }) {
  const [x, y, radius] = [Number(cx), Number(cy), Number(r)]
  return `M${x - radius} ${y}a${radius} ${radius} 0 1 1 ${2 * radius} 0a${radius} ${radius} 0 1 1 ${-2 * radius} 0z`
}

/** The outlines of an icon's elements, which are paths and circles. */
function pathsOf(name, body) {
  return [...body.matchAll(/<(\w+)([^>]*)>/g)].flatMap(([, tag, text]) => {
    const attributes = Object.fromEntries(
      [...text.matchAll(/([\w-]+)="([^"]*)"/g)].map(each => each.slice(1)),
    )
    if (attributes.fill === 'none') return []
    if (tag === 'circle') return circlePath(attributes)
    if (tag === 'path') return attributes.d
    throw new Error(`carbon:${name} has a <${tag}>, which the build can't draw yet.`)
  })
}

/**
 * An icon as a shape of CSS. A picture would be a document of its own to the engine, and the twenty that a window starts
 * with held it up for as long as its scripts do.
 */
function shapeOf(name, body) {
  const commands = []
  for (const path of pathsOf(name, body)) {
    svgpath(path)
      .abs()
      .unshort()
      .iterate(([command, ...values]) => void commands.push(COMMANDS[command](...values)))
  }
  return `shape(${[commands[0].replace('move to', 'from'), ...commands.slice(1)].join(', ')})`
}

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
    rules.push(`.carbon\\:${name} { --icon: ${shapeOf(name, icon.body)}; }\n`)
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
