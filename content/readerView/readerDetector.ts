import { whenLoaded } from '../page/whenLoaded.ts'

/** A paragraph of this length counts neither for nor against an article. */
const NEUTRAL_LENGTH = 100
const LOWEST_SCORE = -30
const SURE_SCORE = 600
const SURE_SHARE = 0.33
/** Enough where the page calls itself an article. */
const LIKELY_SCORE = 400

/** An article has long paragraphs, and most of them side by side. */
function pageIsReaderable(): boolean {
  const sums = new Map<ParentNode | null, number>()
  let total = 0
  for (const { textContent, parentNode } of document.querySelectorAll('p')) {
    const score = Math.max(textContent.replace(/\s+/g, ' ').length - NEUTRAL_LENGTH, LOWEST_SCORE)
    total += score
    sums.set(parentNode, (sums.get(parentNode) ?? 0) + score)
  }
  const largest = [...sums.values()].reduce((most, sum) => Math.max(most, sum), 0)
  if (largest > SURE_SCORE && largest / total > SURE_SHARE) return true
  return (
    largest > LIKELY_SCORE && !!document.querySelector('article, meta[property="og:type"][content="article"]')
  )
}

function checkReaderStatus(): void {
  if (pageIsReaderable()) corvellaPage.send('canReader')
}

/** Tells the window when the page looks like an article: once it is parsed, and again with what its scripts added. */
export function detectArticles(): void {
  if (!corvellaPage.isTopFrame || corvellaPage.isInternal) return
  document.addEventListener('readystatechange', () => {
    if (document.readyState === 'interactive') checkReaderStatus()
  })
  whenLoaded(checkReaderStatus)
}
