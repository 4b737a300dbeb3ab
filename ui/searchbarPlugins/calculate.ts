import { type Expression, Parser } from 'expr-eval-fork'

declare module 'expr-eval-fork' {
  interface Parser {
    binaryOps: object
    ternaryOps: object
  }
  interface Expression {
    tokens: unknown[]
  }
}

const parser = new Parser({ allowMemberAccess: false, operators: { assignment: false, fndef: false } })
Object.assign(parser.consts, { pi: Math.PI, e: Math.E })

const { unaryOps, binaryOps, ternaryOps, functions, consts } = parser
const names = [unaryOps, binaryOps, ternaryOps, functions, consts]
  .flatMap(table => Object.keys(table))
  .sort((a, b) => b.length - a.length)
  .map(name => name.replace(/\W/g, '\\$&'))

/** Taken out one after the other: a single pattern over the whole text would try every way to cut "=======x". */
const acceptedPieces = new RegExp(`[ \\d()[\\],;.]|${names.join('|')}`, 'g')
const refusedWords = /__proto__|prototype|constructor/i

function parseExpression(text: string): Expression | undefined {
  try {
    return parser.parse(text)
  } catch {
    return undefined
  }
}

/** Whether a typed text is arithmetic with something to work out, unlike a bare number. */
export function isCalculation(text: string): boolean {
  if (text.length < 3 || text.length > 100) return false
  if (refusedWords.test(text) || text.replace(acceptedPieces, '') !== '') return false
  const expression = parseExpression(text)
  return expression !== undefined && expression.tokens.length > 1
}

function isPresentable(value: unknown): boolean {
  if (Array.isArray(value)) return value.every(isPresentable)
  return value !== undefined && typeof value !== 'function'
}

/** Binary fractions end in noise, as 0.1 + 0.2 does; without it the text is much shorter. */
function withoutNoise(value: number): string {
  const exact = String(value)
  const rounded = String(Number(value.toPrecision(15)))
  return rounded.length < exact.length - 2 ? rounded : exact
}

/** The value of a calculation as text, or nothing when it has none. */
export function calculate(text: string): string | undefined {
  try {
    const value: unknown = parser.evaluate(text)
    if (!isPresentable(value)) return undefined
    const result = typeof value === 'number' ? withoutNoise(value) : String(value)
    return result.includes('NaN') ? undefined : result
  } catch {
    return undefined
  }
}
