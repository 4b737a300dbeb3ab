import DOMPurify from 'dompurify'
import { isOuterLink, PLAIN_PICTURE } from '../ext/viewers/addresses.ts'

/** The address of the article's frame, to which its links to its own footnotes lead. */
export const WITHIN_ARTICLE = 'about:srcdoc'

/** What would take input, or dress up as the browser. */
const FORBID_TAGS = ['form', 'input', 'button', 'select', 'textarea', 'style', 'dialog', 'template']
const FORBID_ATTR = ['style', 'background', 'download', 'popover', 'usemap']

/** The addresses in a `srcset`, in which a comma may also be a part of one. */
const CANDIDATE = /([^\s,]\S*[^\s,]|[^\s,])(,+|\s[^,]*|$)/g

const isSamePage = (one: URL, other: URL) =>
  one.hostname === other.hostname && one.pathname === other.pathname && one.search === other.search

/** From where this page loads a picture; nothing for one that is not on the web. */
export function pictureAddress(url: string): string | undefined {
  if (url.startsWith('data:image/')) return url
  if (!isOuterLink(url)) return undefined
  const { protocol, href } = new URL(url)
  return protocol === 'http:' ? `${PLAIN_PICTURE}?url=${encodeURIComponent(href)}` : href
}

const pictureSet = (srcset: string) =>
  [...srcset.matchAll(CANDIDATE)]
    .flatMap(([, url = '', size = '']) => pictureAddress(url)?.concat(size.startsWith(',') ? '' : size) ?? [])
    .join(', ')

function linkAddress(href: string, article: URL): string | undefined {
  const target = URL.parse(href, article)
  if (target && isSamePage(target, article)) return `${WITHIN_ARTICLE}${target.hash || '#'}`
  return target && isOuterLink(target.href) ? target.href : undefined
}

/** An article's markup as elements that run nothing, and that lead and load only to and from the web. */
export function cleanArticle(markup: string, address: URL): DocumentFragment {
  const content =
    DOMPurify.sanitize(markup, {
      USE_PROFILES: { html: true, mathMl: true },
      FORBID_TAGS,
      FORBID_ATTR,
      // A local article's links to its own footnotes are local ones; all others are taken out below.
      ALLOWED_URI_REGEXP: /^(?:https?:|mailto:|file:|[^:]*$)/i,
      RETURN_DOM_FRAGMENT: true,
    }) ?? new DocumentFragment()

  function rewrite(attribute: string, change: (value: string) => string | undefined): void {
    for (const element of content.querySelectorAll(`[${attribute}]`)) {
      const value = change(element.getAttribute(attribute)!)
      if (value) element.setAttribute(attribute, value)
      else element.removeAttribute(attribute)
    }
  }

  rewrite('href', href => linkAddress(href, address))
  rewrite('src', pictureAddress)
  rewrite('poster', pictureAddress)
  rewrite('srcset', pictureSet)
  for (const link of content.querySelectorAll('[href]')) link.setAttribute('target', '_top')
  return content
}
