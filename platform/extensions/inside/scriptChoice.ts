import { withoutFragment } from '../../addresses.ts'
import { RESERVED_HOST } from '../../shared/origin.ts'
import { isFramedAddress } from '../shared/framedPages.ts'
import { matches, wildcards } from '../shared/matchPatterns.ts'
import type { RunAt, ScriptRule } from '../shared/wire.ts'

/** The engine takes the browser's own pages, local files, and pages of extensions in a site for sites. */
const isReserved = (url: string) =>
  isFramedAddress(url) || (URL.canParse(url) && RESERVED_HOST.test(new URL(url).hostname))

const isBlank = /^(?:about|data|blob):/.test(location.href)

/** A document without an address of its own goes by that of its maker. */
function address(): string {
  if (!isBlank) return withoutFragment(location.href)
  const maker = [self.origin, ...location.ancestorOrigins].find(origin => origin !== 'null')
  return maker ? `${maker}/` : ''
}

const fits = (globs: string[], url: string) =>
  globs.some(glob => new RegExp(`^${wildcards(glob).replaceAll('\\?', '.')}$`).test(url))

export function runsHere(rule: ScriptRule): boolean {
  const url = address()
  if (isReserved(url) || (isBlank && !rule.inBlankFrames) || (!rule.allFrames && window !== top)) return false
  const isIncluded =
    matches(rule.matches, url) && (rule.includeGlobs.length === 0 || fits(rule.includeGlobs, url))
  return (
    isIncluded &&
    matches(rule.onlyOn ?? rule.matches, url) &&
    !matches(rule.excludeMatches, url) &&
    !fits(rule.excludeGlobs, url)
  )
}

/** "document_start" is as soon as there is a root element, which is still before the page's first script. */
export function atStage(stage: RunAt, run: () => void): void {
  if (stage !== 'document_start') {
    const go = stage === 'document_end' ? run : () => setTimeout(run)
    if (document.readyState !== 'loading') go()
    else document.addEventListener('DOMContentLoaded', () => go(), { once: true })
  } else if (document.documentElement) {
    run()
  } else {
    const observer = new MutationObserver(() => {
      if (!document.documentElement) return
      observer.disconnect()
      run()
    })
    observer.observe(document, { childList: true })
  }
}
