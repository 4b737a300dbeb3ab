import { codewordsOf, type Level, pickVersion } from './codewords.ts'
import { applyMask, buildMatrix, MASKS, type Modules, penalty } from './matrix.ts'

export interface QrSymbol {
  version: number
  /** Modules on each side. */
  size: number
  ecl: Level
  mask: number
  modules: Modules
}

export interface Look {
  /** Pixels for each module. */
  scale?: number
  /** The quiet zone, in modules. */
  border?: number
  dark?: string
  light?: string
}

/** At level M, and at L for a text that is too long for it. Without `mask` the best one is taken. */
export function encode(text: string, { ecl: wanted, mask }: { ecl?: Level; mask?: number } = {}): QrSymbol {
  const bytes = new TextEncoder().encode(text)
  const ecl = wanted !== 'L' && pickVersion(bytes.length, 'M') ? 'M' : 'L'
  const version = pickVersion(bytes.length, ecl)
  if (!version) throw new Error('Text too long for a QR code')
  const matrix = buildMatrix(version, codewordsOf(bytes, version, ecl))
  const symbol = (mask: number): QrSymbol => {
    const modules = applyMask(matrix, ecl, mask)
    return { version, size: modules.length, ecl, mask, modules }
  }
  if (mask !== undefined && mask in MASKS) return symbol(mask)
  const candidates = MASKS.map((_, each) => symbol(each))
  const scores = candidates.map(({ modules }) => penalty(modules))
  return candidates[scores.indexOf(Math.min(...scores))]!
}

export function toCanvas(
  { size, modules }: QrSymbol,
  canvas: HTMLCanvasElement,
  look: Look = {},
): HTMLCanvasElement {
  const { border = 4, dark = '#000000', light = '#ffffff' } = look
  const scale = Math.max(1, Math.floor(look.scale || 6))
  canvas.width = (size + 2 * border) * scale
  canvas.height = canvas.width
  const pen = canvas.getContext('2d')!
  pen.fillStyle = light
  pen.fillRect(0, 0, canvas.width, canvas.height)
  pen.fillStyle = dark
  for (const [y, row] of modules.entries()) {
    for (const [x, isDark] of row.entries())
      if (isDark) pen.fillRect((x + border) * scale, (y + border) * scale, scale, scale)
  }
  return canvas
}

export const toDataURL = (qr: QrSymbol, look?: Look): string =>
  toCanvas(qr, document.createElement('canvas'), look).toDataURL('image/png')
