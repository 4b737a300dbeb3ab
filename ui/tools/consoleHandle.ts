/** For whoever looks into the window with its developer tools. Web pages never see it. */
export const corvTools: Record<string, unknown> = {}

Object.assign(globalThis, { corvTools })
