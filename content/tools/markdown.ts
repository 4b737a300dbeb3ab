import { withoutFragment } from '../../ext/addresses.ts'
import type { PageMarkdown } from '../../messages/tools.ts'
import { shownArticle } from '../visibleText.ts'

/** Of characters written, and of elements looked at. */
const LIMIT = 60_000
const SKIPPED =
  'script,style,noscript,template,nav,canvas,iframe,input,textarea,select,option,button,head,object,embed,dialog,svg'
/** What generators of documentation and older sites call the navigation that stands in no `nav`. */
const NAVIGATION =
  '[role=navigation],.nav,.navbar,.navheader,.navfooter,.navigation,.nav-panel,.breadcrumb,.breadcrumbs,.pagination'
/** What no navigation holds: an element around the whole page may have such a name as well. */
const PROSE = 'main,article,h1,pre,p + p'
const TABLE_OF_CONTENTS = '[role=doc-toc],.toc,#toc,#TOC'
const BLOCKS =
  'address,article,aside,blockquote,dd,div,dl,dt,fieldset,figcaption,figure,footer,form,h1,h2,h3,h4,h5,h6,header,hr,li,main,ol,p,pre,section,table,ul,details,summary,body,center'
const LISTS = 'ul,ol'

let visited = 0
let written = 0
let truncated = false

const clean = (text: string) => text.replace(/\s+/g, ' ').trim()
const tidy = (text: string) =>
  text
    .replace(/[ \t]+/g, ' ')
    .replace(/ ?\n ?/g, '\n')
    .trim()
/** A picture inside a link keeps its own brackets. */
const linkText = (words: string) => words.replace(/(!\[[^[\]]*\]\([^)\s]*\))|[[\]]/g, '$1')
const absolute = (address: string) => URL.parse(address, document.baseURI)?.href ?? address

function isHidden(element: Element): boolean {
  if (++visited > LIMIT) {
    truncated = true
    return true
  }
  if (element.hasAttribute('hidden') || element.ariaHidden === 'true') return true
  const { display, visibility } = getComputedStyle(element)
  return display === 'none' || visibility === 'hidden'
}

/** A table of contents that leads to other pages is what its page has to say. */
const isOfThisPage = (contents: Element) =>
  [...contents.querySelectorAll<HTMLAnchorElement>('a[href]')].every(
    ({ href }) => withoutFragment(href) === withoutFragment(document.URL),
  )

const isNavigation = (element: Element) =>
  (element.matches(NAVIGATION) || (element.matches(TABLE_OF_CONTENTS) && isOfThisPage(element))) &&
  !element.querySelector(PROSE)

const isRead = (node: Node): node is Element =>
  node instanceof Element && !node.matches(SKIPPED) && !isHidden(node) && !isNavigation(node)
const isList = (node: Node): node is Element => node instanceof Element && node.matches(LISTS)

/** A link keeps its content together. An anchor is none: written as `<a id="x"/>`, it takes in what follows it. */
const wraps = (element: Element, inner: string) =>
  !element.matches('a[href]') && element.querySelector(inner) !== null

/** A framework's own element around a whole page is a block in all but its name. */
const isBlock = (element: Element) => element.matches(BLOCKS) || wraps(element, BLOCKS)

function image(element: HTMLImageElement): string {
  const alt = element.alt.replace(/[[\]]/g, '')
  const source = element.currentSrc || element.src
  return source && !/^(data|blob):/.test(source) ? `![${alt}](${absolute(source)})` : alt
}

function inlineElement(element: Element): string {
  if (element.localName === 'br') return '\n'
  if (element instanceof HTMLImageElement) return image(element)
  const content = inline(element.childNodes)
  const words = clean(content)
  switch (element.localName) {
    case 'a': {
      const address = element.getAttribute('href')
      if (address === null || /^javascript:/i.test(absolute(address)) || !words) return content
      return `[${linkText(words)}](${absolute(address)})`
    }
    case 'code':
    case 'kbd':
    case 'samp':
      return words && `\`${words}\``
    case 'strong':
    case 'b':
      return words && ` **${words}** `
    case 'em':
    case 'i':
      return words && ` *${words}* `
    default:
      // The paragraphs of one item or cell must not run into each other.
      return element.matches(`${BLOCKS},td,th`) ? ` ${content} ` : content
  }
}

function inline(nodes: Iterable<Node>): string {
  let text = ''
  for (const node of nodes) {
    if (node instanceof Text) text += node.data.replace(/\s+/g, ' ')
    else if (isRead(node)) text += inlineElement(node)
  }
  return text
}

/** The children of an element; one that is only wrapped around something `wanted` gives its own in its place. */
function unwrapped(parent: Element, wanted: string): Node[] {
  return [...parent.childNodes].flatMap(node => {
    if (!(node instanceof Element) || node.matches(wanted) || !wraps(node, wanted)) return [node]
    return isRead(node) ? [new Text(' '), ...unwrapped(node, wanted), new Text(' ')] : []
  })
}

/** Generated documentation wraps an item's deeper lists and its code in elements of their own. */
function listItem(item: Element, mark: string, depth: number): string[] {
  const start = `${'  '.repeat(depth)}${mark} `
  const indented = (text: string) => text.replace(/^(?=.)/gm, ' '.repeat(start.length))
  const first = { nodes: [] as Node[], below: [] as string[] }
  // The words that follow a piece of code stay behind it.
  const runs = [first]
  for (const node of unwrapped(item, `${LISTS},pre`)) {
    const { nodes, below } = runs.at(-1)!
    if (!isList(node) && !(node instanceof HTMLPreElement)) nodes.push(node)
    else if (isHidden(node)) continue
    else if (node instanceof HTMLPreElement) {
      below.push(indented(code(node)))
      runs.push({ nodes: [], below: [] })
    } else below.push(...list(node, depth + 1))
  }
  return runs.flatMap(run => {
    const words = clean(inline(run.nodes))
    return [run === first ? start + words : indented(words), ...run.below].filter(Boolean)
  })
}

function list(element: Element, depth: number): string[] {
  let count = 0
  return unwrapped(element, `${LISTS},li`).flatMap(child => {
    if (!isRead(child)) return []
    if (child.matches(LISTS)) return list(child, depth + 1)
    if (child.localName !== 'li') return []
    return listItem(child, element.localName === 'ol' ? `${++count}.` : '-', depth)
  })
}

function table(element: Element): string {
  const cellsOf = (row: HTMLTableRowElement) =>
    Array.from(row.cells, cell => clean(inline([cell])).replaceAll('|', '\\|'))
  const [header, ...rows] = [...element.querySelectorAll('tr')]
    .filter(row => row.closest('table') === element && !isHidden(row))
    .map(cellsOf)
  if (!header) return ''
  const width = rows.reduce((most, row) => Math.max(most, row.length), Math.max(header.length, 1))
  const line = (cells: string[]) =>
    `| ${Array.from({ length: width }, (_, at) => cells[at] ?? '').join(' | ')} |`
  return [line(header), `|${' --- |'.repeat(width)}`, ...rows.map(line)].join('\n')
}

function code(element: HTMLPreElement): string {
  // biome-ignore lint/performance/useDomNodeTextContent: lines of code are often elements of their own
  const text = element.innerText
  const longestRun = (text.match(/`+/g) ?? []).reduce((most, run) => Math.max(most, run.length), 2)
  const fence = '`'.repeat(longestRun + 1)
  return `${fence}\n${text.replace(/\n+$/, '')}\n${fence}`
}

/** Nothing for an element that only holds other blocks. */
function leafBlock(element: Element): string | undefined {
  const [, level] = /^h([1-6])$/.exec(element.localName) ?? []
  if (level) {
    const words = clean(inline(element.childNodes))
    return words && `${'#'.repeat(Number(level))} ${words}`
  }
  if (element.matches(LISTS)) return list(element, 0).join('\n')
  if (element instanceof HTMLPreElement) return code(element)
  if (element.localName === 'p') return tidy(inline(element.childNodes))
  if (element.localName === 'table') return table(element)
  return element.localName === 'hr' ? '---' : undefined
}

function blocksIn(parent: Element): string[] {
  const blocks: string[] = []
  let line = ''
  const add = (text: string) => {
    if (!text || written > LIMIT) return
    blocks.push(text)
    written += text.length + 2
    truncated ||= written > LIMIT
  }
  for (const node of parent.childNodes) {
    if (truncated) break
    if (node instanceof Text) line += inline([node])
    if (!isRead(node)) continue
    if (!isBlock(node)) {
      line += inlineElement(node)
      continue
    }
    add(tidy(line))
    line = ''
    const leaf = leafBlock(node)
    if (leaf !== undefined) add(leaf)
    else {
      const inner = blocksIn(node)
      const isQuote = node.localName === 'blockquote' && inner.length > 0
      blocks.push(...(isQuote ? [inner.join('\n\n').replace(/^/gm, '> ')] : inner))
    }
  }
  add(tidy(line))
  return blocks
}

/** A copy of an article, as its own elements are instances of its frame's classes. The copy loads nothing. */
function copyOfArticle(): Element | undefined {
  const article = shownArticle()
  return article && document.implementation.createHTMLDocument().importNode(article, true)
}

/** What the page shows of its content, without its navigation and controls. It only reads. */
export function pageMarkdown(): PageMarkdown {
  const content = copyOfArticle() ?? document.body
  const markdown = content ? blocksIn(content).join('\n\n') : ''
  return { markdown: markdown.slice(0, LIMIT), truncated: truncated || markdown.length > LIMIT }
}
