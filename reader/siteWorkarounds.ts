function mendWikipedia(page: Document): void {
  for (const image of page.querySelectorAll('img[src][srcset]')) image.removeAttribute('srcset')

  // The site's own script, which does not run here, would open these boxes.
  for (const box of page.querySelectorAll('.NavFrame.collapsed')) {
    const content = box.querySelector('.NavContent')
    if (!content) continue
    const details = page.createElement('details')
    content.parentNode?.append(details)
    const heading = box.querySelector('.NavHead')
    if (heading) details.appendChild(page.createElement('summary')).append(heading)
    details.append(content)
  }
}

function mendMedium(page: Document): void {
  for (const image of page.querySelectorAll('img')) {
    const source = image.getAttribute('src')
    // The place of a picture that a script would load leaves a gap between paragraphs.
    if (!source) image.remove()
    else {
      const moving = source.replace('/freeze/', '/')
      image.setAttribute('src', moving.replace(/^((?:https?:)?\/\/miro\.medium\.com\/max\/)\d+\//, '$12000/'))
    }
  }
}

/** Does for a few large sites what their scripts would have done. */
export function applySiteWorkarounds(page: Document, hostname: string): void {
  if (hostname.includes('wikipedia.org')) mendWikipedia(page)
  if (hostname === 'medium.com') mendMedium(page)
}
