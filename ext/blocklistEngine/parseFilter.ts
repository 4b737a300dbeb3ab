import { type FilterOptions, parseOptions } from './options.ts'

/** One line of a list in the Adblock Plus syntax. */
export interface ParsedFilter {
  isException: boolean
  options: FilterOptions | undefined
  /** The pattern begins where the host does, or one of its labels. */
  hostAnchored: boolean
  /** The whole host that such a pattern names, unless it leaves a part of it open. */
  host: string | undefined
  leftAnchored: boolean
  rightAnchored: boolean
  /** The pattern without its anchors. */
  data: string
}

const COMMENT_OR_HEADER = /^[![]/
const ELEMENT_HIDING = /^[^#]*#[#@?]/
const REGULAR_EXPRESSION = /^\/.*\/$/
/** As in a rule that is half written: they would match every address. */
const ONLY_ANCHORS = /^[|^]+$/
const MATCHES_ALL = /^\|*(https?)?[|^*:/.]*$/
const WHOLE_HOST = /^(\[[^\]]*\]|[^:?/=^*]*[^:?/=^*.-])(?=[:?/=^]|$)/

/** Nothing for a line that is no rule, or one of a kind that is not supported. */
export function parseFilter(text: string): ParsedFilter | undefined {
  const line = text.trim().toLowerCase()
  if (line === '' || COMMENT_OR_HEADER.test(line) || ELEMENT_HIDING.test(line)) return undefined
  const isException = line.startsWith('@@')
  let data = isException ? line.slice(2) : line

  const dollar = data.lastIndexOf('$')
  const options = dollar < 0 ? undefined : parseOptions(data.slice(dollar + 1))
  if (options === 'unusable') return undefined
  if (options) data = data.slice(0, dollar)
  if (REGULAR_EXPRESSION.test(data) || ONLY_ANCHORS.test(data)) return undefined
  if (!options && MATCHES_ALL.test(data)) return undefined

  const hostAnchored = data.startsWith('||')
  const leftAnchored = !hostAnchored && data.startsWith('|')
  data = data.slice(hostAnchored ? 2 : Number(leftAnchored))
  const rightAnchored = data.endsWith('|')
  if (rightAnchored) data = data.slice(0, -1)

  const host = hostAnchored ? WHOLE_HOST.exec(data)?.[0] : undefined
  // "||ads.com" does not mean ads.company.org.
  if (host === data && !rightAnchored) data += '^'
  return { isException, options, hostAnchored, host, leftAnchored, rightAnchored, data }
}
