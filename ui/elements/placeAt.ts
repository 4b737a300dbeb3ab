import type { ViewBounds } from '../../messages/tabs/pages.ts'

export function placeAt({ style }: HTMLElement, { x, y, width, height }: ViewBounds): void {
  Object.assign(style, { left: `${x}px`, top: `${y}px`, width: `${width}px`, height: `${height}px` })
}
