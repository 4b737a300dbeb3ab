import { isUtf8 } from 'node:buffer'
import type { Protocol } from 'devtools-protocol'
import type { Session } from '../protocol/session.ts'
import type { HeaderList } from '../requests.ts'

const HEADER = /^content-disposition$/i
const MAX_KEPT = 50

/**
 * Older servers name their files in Latin-1. The engine leaves out each word with such a letter, and the header as it
 * comes with the answer lacks those letters; only a session that tells of requests gives its true bytes.
 */
export class FileNames {
  readonly #headers = new Map<Protocol.Network.RequestId, string>()

  hear(session: Session): void {
    session.on('Network.responseReceivedExtraInfo', ({ requestId, headers }) => {
      const name = Object.keys(headers).find(each => HEADER.test(each))
      const bytes = name && Buffer.from(headers[name]!, 'latin1')
      if (!bytes || isUtf8(bytes)) return
      this.#headers.set(requestId, new TextDecoder('windows-1252').decode(bytes))
      if (this.#headers.size > MAX_KEPT) this.#headers.delete(this.#headers.keys().next().value!)
    })
  }

  /** Gives an answer's headers with the name in letters that the engine reads; nothing if it reads them anyway. */
  restore(headers: HeaderList, requestId = ''): HeaderList | undefined {
    const value = this.#headers.get(requestId)
    this.#headers.delete(requestId)
    return value === undefined
      ? undefined
      : headers.map(header => (HEADER.test(header.name) ? { ...header, value } : header))
  }
}
