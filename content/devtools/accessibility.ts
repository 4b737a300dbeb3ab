import { redactUrl } from '../../ext/devtools/redact.ts'
import type { AuditSection } from '../../messages/devtools.ts'
import { all, isBlank, isVisible, section, shownText } from './section.ts'

const CONTROLS =
  'a[href], button, [role=button], input:is([type=button], [type=submit], [type=reset], [type=image])'
const FIELDS =
  'select, textarea, input:not([type=hidden], [type=submit], [type=button], [type=reset], [type=image])'

export const auditImages = (): AuditSection =>
  section('images', 'Images', add => {
    const images = all<HTMLImageElement>('img')
    for (const image of images) {
      const { naturalWidth, complete } = image
      const { width } = image.getBoundingClientRect()
      const source = redactUrl(image.currentSrc || (image.getAttribute('src') ?? ''))
      if (!image.hasAttribute('alt')) add('fail', 'Image without an alt attribute', image, source)
      if (complete && naturalWidth > 300 && width > 0 && naturalWidth > 2 * width)
        add('warn', `Image is ${naturalWidth} px wide but shown at ${Math.round(width)} px`, image, source)
    }
    return `${images.length} image(s) checked. alt="" is fine for decorative images.`
  })

function hasName(element: HTMLElement): boolean {
  const labels = element.getAttribute('aria-labelledby')?.split(/\s+/) ?? []
  const pictures = [...element.querySelectorAll('img[alt], [role=img][aria-label], svg title')]
  const names = [
    element.ariaLabel,
    ...labels.map(id => document.getElementById(id)?.textContent),
    shownText(element) || element.textContent,
    element instanceof HTMLInputElement ? element.value || (element.type === 'image' ? element.alt : '') : '',
    element.getAttribute('title'),
    ...pictures.map(picture => picture.getAttribute('alt') || picture.ariaLabel || picture.textContent),
  ]
  return !names.every(isBlank)
}

/** Any attribute may be an address, and a relative one has no scheme to be known by. */
const markupOf = ({ outerHTML }: Element) => outerHTML.replace(/(?<==")[^"]+/g, redactUrl).slice(0, 120)

export const auditNames = (): AuditSection =>
  section('names', 'Links and buttons', add => {
    const controls = all(CONTROLS).filter(
      control =>
        control.checkVisibility({ visibilityProperty: true }) && !control.closest('[aria-hidden=true]'),
    )
    for (const control of controls.filter(each => !hasName(each))) {
      const kind = control.localName === 'a' ? 'Link' : 'Button'
      const detail = redactUrl(control.getAttribute('href') ?? '') || markupOf(control)
      add('fail', `${kind} without an accessible name (no text, aria-label, title or alt)`, control, detail)
    }
    return `${controls.length} visible link(s) and button(s) checked.`
  })

export const auditForms = (): AuditSection =>
  section('forms', 'Form fields', add => {
    const fields = all<HTMLInputElement>(FIELDS).filter(isVisible)
    for (const field of fields) {
      const isNamed = !isBlank(field.ariaLabel) || !isBlank(field.title)
      if (isNamed || field.labels?.length || field.getAttribute('aria-labelledby')) continue
      const placeholder = field.getAttribute('placeholder')
      if (placeholder) add('warn', 'Field labelled only by its placeholder', field, placeholder)
      else add('fail', 'Form field without a label', field, field.name || field.type)
    }
    return `${fields.length} visible field(s) checked.`
  })

export const auditHeadings = (): AuditSection =>
  section('headings', 'Headings', add => {
    const headings = all('h1, h2, h3, h4, h5, h6').filter(isVisible)
    const tags = headings.map(({ localName }) => localName)
    const topmost = headings.filter(({ localName }) => localName === 'h1')
    if (topmost.length === 0) add('fail', 'The page has no visible h1')
    for (const heading of topmost.slice(1))
      add('warn', `More than one h1 (${topmost.length} in total)`, heading, shownText(heading))
    for (const [at, heading] of headings.entries()) {
      const [before, tag] = [tags[at - 1], tags[at]!]
      if (before && Number(tag[1]) > Number(before[1]) + 1)
        add('warn', `Heading level skipped: ${before} then ${tag}`, heading, shownText(heading))
    }
    return `${headings.length} visible heading(s): ${tags.slice(0, 12).join(' ')}`
  })
