import { STORE_HOSTS } from '../../messages/extensions.ts'

const ID = /^[a-p]{32}$/

/** Whether a text is an extension's id or its page in the Web Store. The main process checks again. */
export function looksLikeStoreInput(input: string): boolean {
  const text = input.trim()
  if (!URL.canParse(text)) return ID.test(text)
  const { protocol, host, pathname } = new URL(text)
  return (
    /^https?:$/.test(protocol) &&
    STORE_HOSTS.some(each => each === host) &&
    pathname.split('/').some(part => ID.test(part))
  )
}
