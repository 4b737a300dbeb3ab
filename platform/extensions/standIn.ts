/**
 * The engine shows no page of an extension in a guest. The guest loads an empty stand-in from a reserved host, which
 * gives the tab its address and history, and a frame of the window with the real page covers it.
 */
const HOST = 'extension.zuli.invalid'

export const STAND_IN_ADDRESSES = `https://${HOST}/*`

export const isStandInAddress = (url: string): boolean => url.startsWith(`https://${HOST}/`)

export const toStandInAddress = (url: string): string =>
  url.replace(/^chrome-extension:\/\/(?=[a-p]{32}\/)/, `https://${HOST}/`)

export const fromStandInAddress = (url: string): string =>
  url.replace(`https://${HOST}/`, 'chrome-extension://')
