import type { PostedNotice, PostedRequest } from '../../messages/internalPages.ts'

/** Asks the program; the content script of this tab passes it on. */
export function askProgram(request: PostedRequest): void {
  postMessage(request, location.origin)
}

export function onNotice(listener: (notice: PostedNotice) => void): void {
  addEventListener('message', ({ source, origin, data }) => {
    if (source === window && origin === location.origin && typeof data?.message === 'string') listener(data)
  })
}
