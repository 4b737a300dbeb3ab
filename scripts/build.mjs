import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build as bundle, stop } from 'esbuild'
import { buildIcons } from './icons.mjs'
import { giveUp, root } from './process.mjs'
import { sources } from './sources.mjs'
import { splitting } from './splitting.mjs'

const dist = join(root, 'dist')
/** Lists the sources of the last build and when each was written. */
const record = join(dist, 'sources.txt')

const { version } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'))

const FOR_NODE = {
  platform: 'node',
  format: 'esm',
  target: 'node20',
  packages: 'external',
  sourcemap: 'linked',
  define: { 'process.env.CORVELLA_VERSION': JSON.stringify(version) },
}
// Libraries name Node's modules in branches that no page takes.
const FOR_PAGES = { format: 'esm', sourcemap: 'linked', external: ['node:*'] }

/** What is bundled how: each entry is a source file and its name in `dist/`, without the ending. */
const BUNDLES = [
  {
    options: { ...FOR_NODE, ...splitting('main/start.ts', 'main/main.ts') },
    entries: [[/^main\/start\.ts$/, 'main']],
  },
  {
    options: FOR_NODE,
    entries: [
      [/^main\/(\w+)\/worker\.ts$/, '$1Worker'],
      [/^platform\/engine\/executable\.ts$/, 'executable'],
    ],
  },
  {
    // The engine is handed these as text, so a map would have to travel with every page.
    options: { format: 'iife' },
    entries: [
      [/^platform\/inWindow\/index\.ts$/, 'inWindow'],
      [/^platform\/inPage\/index\.ts$/, 'inPage'],
      [/^platform\/inPage\/find\/index\.ts$/, 'inPageFind'],
      [/^platform\/inPage\/sandboxed\.ts$/, 'inPageSandboxed'],
      [/^platform\/pageWorld\/index\.ts$/, 'pageWorld'],
      [/^platform\/extensions\/inside\/(\w+)\/index\.ts$/, '$1Extension'],
      [/^content\/index\.ts$/, 'content'],
      [/^content\/pageWorld\.ts$/, 'contentPageWorld'],
      [/^content\/(\w+)\/onDemand\.ts$/, '$1Page'],
    ],
  },
  {
    options: { ...FOR_PAGES, ...splitting('ui/index.ts'), minify: true, chunkNames: 'app/[name]-[hash]' },
    entries: [[/^ui\/index\.(ts|css)$/, 'app/index']],
  },
  {
    options: FOR_PAGES,
    entries: [
      [/^(pages\/[^/]+|reader)\/index\.(ts|css)$/, 'app/$1/index'],
      [/^reader\/readerContent\.css$/, 'app/reader/readerContent'],
      [/^ui\/(\w+Window)\/index\.(ts|css)$/, 'app/$1/index'],
    ],
  },
  {
    // A file for each, so that a start reads only the user's. English is part of every bundle.
    options: { format: 'esm', charset: 'utf8' },
    entries: [[/^localization\/languages\/(?!en-US)([\w-]+)\.ts$/, 'app/languages/$1']],
  },
]

const COPIES = [
  [/^ui\/(.+\.(html|png|svg|ico))$/, 'app/$1'],
  [/^((pages|reader)\/.+\.(html|png|svg))$/, 'app/$1'],
  [/^(ext\/corvella\/.+)$/, 'app/$1'],
]

/** What libraries load by address as they run: a file or a folder of a package, and its place in `dist/`. */
const LIBRARY_FILES = [
  ['pdfjs-dist/build/pdf.worker.min.mjs', 'app/pages/pdfViewer/library/worker.js'],
  ['pdfjs-dist/web/pdf_viewer.css', 'app/pages/pdfViewer/library/layers.css'],
  ['pdfjs-dist/web/images', 'app/pages/pdfViewer/library/images'],
  ...['cmaps', 'standard_fonts', 'wasm', 'iccs'].map(name => [
    `pdfjs-dist/${name}`,
    `app/pages/pdfViewer/library/${name}`,
  ]),
  ['@browsermt/bergamot-translator/worker', 'app/pages/translateService/worker'],
]

/** The sources that an entry names, each with its place in `dist/`. */
const matching = (paths, entries) =>
  entries.flatMap(([pattern, place]) =>
    paths.filter(path => pattern.test(path)).map(path => ({ in: path, out: path.replace(pattern, place) })),
  )

/** The interface's script is one line that imports all the rest, which the page would ask for only then. */
function preloadInterface(files) {
  const [, code] = /"\.\/(.+?)"/.exec(Buffer.from(files.get(join(dist, 'app/index.js'))).toString())
  const page = join(dist, 'app/index.html')
  const hint = `<link rel="modulepreload" href="${code}">`
  files.set(page, Buffer.from(files.get(page).toString().replace('</head>', `${hint}</head>`)))
}

async function makeFiles(paths) {
  const bundles = BUNDLES.map(({ options, entries }) =>
    bundle({
      ...options,
      entryPoints: matching(paths, entries),
      absWorkingDir: root,
      outdir: dist,
      bundle: true,
      write: false,
    }),
  )
  const [icons, ...results] = await Promise.all([buildIcons(), ...bundles])
  const files = new Map([[join(dist, 'app/icons.css'), Buffer.from(icons)]])
  for (const { outputFiles } of results) {
    for (const { path, contents } of outputFiles) files.set(path, contents)
  }
  for (const copy of matching(paths, COPIES)) {
    files.set(join(dist, copy.out), readFileSync(join(root, copy.in)))
  }
  preloadInterface(files)
  for (const [source, place] of LIBRARY_FILES) {
    const path = join(root, 'node_modules', source)
    for (const name of statSync(path).isDirectory() ? readdirSync(path) : ['']) {
      files.set(join(dist, place, name), readFileSync(join(path, name)))
    }
  }
  return files
}

const read = file => (existsSync(file) ? readFileSync(file) : undefined)
const statIfThere = file => statSync(file, { throwIfNoEntry: false })

/** Leaves alone what has not changed, because a browser may be running from this folder. */
function writeFiles(files) {
  for (const [file, contents] of files) {
    if (read(file)?.equals(contents)) continue
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(file, contents)
  }
  for (const name of readdirSync(dist, { recursive: true })) {
    const file = join(dist, name)
    if (!files.has(file) && statIfThere(file)?.isFile()) rmSync(file, { force: true })
  }
}

/** Makes `dist/` from the sources, unless it is made from them already. */
export async function build() {
  const started = performance.now()
  const paths = sources()
  const state = paths.map(path => `${path} ${statIfThere(join(root, path))?.mtimeMs}\n`).join('')
  if (read(record)?.toString() === state) return
  try {
    const files = await makeFiles(paths)
    writeFiles(files.set(record, Buffer.from(state)))
  } catch (error) {
    giveUp(error.message)
  } finally {
    // Its helper process would otherwise live as long as the browser.
    await stop()
  }
  console.log(`Built in ${((performance.now() - started) / 1000).toFixed(1)} s.`)
}

if (realpathSync(process.argv[1]) === fileURLToPath(import.meta.url)) await build()
