import type { ViewBounds } from '../../messages/tabs/pages.ts'

/** Of the band above the device that holds the bar. */
const BAR_HEIGHT = 40

/** Where a device of this size is shown in the page area, and how much smaller. */
export function fitDevice(device: { width: number; height: number }, area: ViewBounds) {
  const fitting = Math.min(1, (area.width - 32) / device.width, (area.height - 56) / device.height)
  const scale = Math.max(0.1, Math.floor(fitting * 1000) / 1000)
  const [width, height] = [Math.round(device.width * scale), Math.round(device.height * scale)]
  const half = (room: number) => Math.max(0, Math.floor(room / 2))
  const x = area.x + half(area.width - width)
  const y = area.y + half(area.height - height - BAR_HEIGHT) + BAR_HEIGHT
  return { scale, bounds: { x, y, width, height } satisfies ViewBounds }
}
