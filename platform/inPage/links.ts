const LINK = 'a[href], area[href]'

const wantsOwnTab = ({ button, ctrlKey, metaKey, shiftKey, altKey }: MouseEvent) =>
  !altKey && (button === 1 || (button === 0 && (ctrlKey || metaKey || shiftKey)))

function open(event: MouseEvent): void {
  const link = event.composedPath().find(target => target instanceof Element && target.matches(LINK))
  if (!(link instanceof HTMLAnchorElement || link instanceof HTMLAreaElement)) return
  if (event.defaultPrevented || link.isContentEditable || link.hasAttribute('download')) return
  if (!/^https?:/.test(link.href)) return
  event.preventDefault()
  const { href, referrerPolicy, ping, relList } = link
  const rel = relList.contains('noreferrer') ? 'noreferrer' : 'noopener'
  // The engine reads from the click that is under way where the window is to go.
  Object.assign(document.createElement('a'), { href, referrerPolicy, ping, rel, target: '_blank' }).click()
}

/**
 * For a middle click the engine only names the address, which would then load as if typed: without a referrer, and
 * with the cookies that a site keeps from other sites' links. A link that asks for a window itself gets a real one.
 */
export function openLinksAsThePage(): void {
  for (const type of ['click', 'auxclick'] as const) {
    addEventListener(
      type,
      event => {
        if (!event.isTrusted || !wantsOwnTab(event)) return
        // Added now, it comes after all of the page's own listeners.
        const last = (later: MouseEvent) => later === event && open(event)
        addEventListener(type, last)
        setTimeout(() => removeEventListener(type, last))
      },
      true,
    )
  }
}
