const escaped: Readonly<Record<string, string>> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' }

const escapeHTML = (text: string) => text.replace(/[&<>"]/g, character => escaped[character]!)

/** Copies an address so that it arrives as a link wherever formatted text is taken. */
export function copyLink(url: string): Promise<void> {
  const address = escapeHTML(url)
  return navigator.clipboard.write([
    new ClipboardItem({ 'text/plain': url, 'text/html': `<a href="${address}">${address}</a>` }),
  ])
}
