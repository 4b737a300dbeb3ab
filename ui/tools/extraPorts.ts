import { isPort, MAX_EXTRA_PORTS } from '../../messages/tools.ts'

/** The ports that a user has typed, or what is wrong with them. */
export function readExtraPorts(text: string): number[] | string {
  const pieces = text.split(/[\s,]+/).filter(Boolean)
  const wrong = pieces.find(piece => !isPort(Number(piece)))
  if (wrong) return `"${wrong}" is not a port (1 to 65535).`
  const ports = [...new Set(pieces.map(Number))]
  return ports.length > MAX_EXTRA_PORTS ? `At most ${MAX_EXTRA_PORTS} extra ports.` : ports
}
