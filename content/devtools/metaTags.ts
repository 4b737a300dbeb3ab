import { redactUrl } from '../../ext/devtools/redact.ts'
import type { AuditSection } from '../../messages/devtools.ts'
import { all, isBlank, section, short } from './section.ts'

const LOADERS =
  ':is(img, script, iframe, video, audio, source, embed)[src], object[data], link[href]:is([rel~=stylesheet i], [rel~=icon i]), :is(img, source)[srcset]'

const metaOf = (selector: string) => document.querySelector<HTMLMetaElement>(`meta[${selector}]`)?.content

function isOtherOrigin(one: string, other: string): boolean {
  const [first, second] = [URL.parse(one), URL.parse(other)]
  return first !== null && second !== null && first.origin !== second.origin
}

export const auditMeta = (pageUrl: string): AuditSection =>
  section('meta', 'Title and meta tags', add => {
    const { title } = document
    if (isBlank(title)) add('fail', 'Missing <title>')
    else if (title.length > 60)
      add('warn', `Title is ${title.length} characters (aim for 60 or fewer)`, null, title)

    const description = metaOf('name=description i') ?? ''
    const { length } = description
    if (isBlank(description)) add('warn', 'Missing meta description')
    else if (length < 50 || length > 160)
      add('warn', `Meta description is ${length} characters (aim for 50 to 160)`, null, description)

    const link = document.querySelector('link[rel~=canonical i]')
    const href = redactUrl(link?.getAttribute('href') ?? '')
    if (!link) add('warn', 'No canonical link')
    else if (!/^https?:\/\//i.test(href)) add('warn', 'Canonical link is not an absolute URL', link, href)
    else if (isOtherOrigin(href, pageUrl)) add('warn', 'Canonical link points to another origin', link, href)

    for (const name of ['og:title', 'og:description', 'og:image'])
      if (isBlank(metaOf(`property="${name}"`))) add('warn', `Missing ${name}`)
    if (metaOf('name="twitter:card"') === undefined) add('warn', 'Missing twitter:card')
    if (metaOf('name=viewport i') === undefined)
      add('fail', 'Missing meta viewport (the page will not adapt to phones)')
    if (isBlank(document.documentElement.getAttribute('lang'))) add('warn', 'Missing <html lang>')

    const parts = [
      description && `Description: ${short(description, 120)}`,
      link && `Canonical: ${short(href, 120)}`,
    ]
    return [`Title: ${short(title, 100)}`, ...parts.filter(Boolean)].join(' | ')
  })

export const auditMixedContent = (pageUrl: string): AuditSection =>
  section('mixed', 'Mixed content', add => {
    if (!/^https:/i.test(pageUrl)) return 'Not an https page: mixed content does not apply.'
    for (const element of all(LOADERS)) {
      const addresses = ['src', 'href', 'data', 'srcset'].map(name => element.getAttribute(name) ?? '')
      const insecure = addresses.find(value => /(^|[ ,])http:\/\//i.test(value))?.replace(/\S+/g, redactUrl)
      if (insecure)
        add('fail', `Insecure http: resource on an https page (${element.localName})`, element, insecure)
    }
    return 'https page: DOM scanned for http: resources.'
  })
