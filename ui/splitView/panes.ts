import { clamp } from '../../ext/clamp.ts'
import type { ViewBounds } from '../../messages/tabs/pages.ts'

/** No page covers the gap, which the divider fills, and the header above both panes. */
export const GAP = 8
export const HEADER = 28

export const SMALLEST_RATIO = 0.2
export const LARGEST_RATIO = 0.8
export const EVEN_RATIO = 0.5

export type Side = 'a' | 'b'

/** The left pane's share of the width. */
export function clampRatio(ratio: unknown): number {
  if (typeof ratio !== 'number' || !Number.isFinite(ratio)) return EVEN_RATIO
  return clamp(ratio, SMALLEST_RATIO, LARGEST_RATIO)
}

const usableWidth = ({ width }: ViewBounds) => Math.max(2, width - GAP)

/** Divides the page area between the left pane `a` and the right pane `b`. */
export function layOutPanes(area: ViewBounds, ratio: number): Record<Side, ViewBounds> {
  const usable = usableWidth(area)
  const left = Math.max(1, Math.round(usable * ratio))
  const rows = { y: area.y + HEADER, height: Math.max(1, area.height - HEADER) }
  return {
    a: { x: area.x, width: left, ...rows },
    b: { x: area.x + left + GAP, width: Math.max(1, usable - left), ...rows },
  }
}

/** The ratio that puts the middle of the gap under the pointer. */
export const ratioAt = (x: number, area: ViewBounds): number =>
  clampRatio((x - area.x - GAP / 2) / usableWidth(area))
