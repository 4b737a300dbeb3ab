import { make } from '../elements/make.ts'

/** A load that ends sooner shows no bar: most do. */
const SHOWN_AFTER = 4000
const FINISHES_WITHIN = 500

type State = 'p0' | 'p25' | 'p100'

function show(bar: HTMLElement, state: State): void {
  bar.classList.remove('p0', 'p25', 'p100')
  bar.classList.add(state)
}

function start(bar: HTMLElement): void {
  const load = String(Date.now())
  bar.setAttribute('loading', load)
  setTimeout(() => {
    if (bar.getAttribute('loading') !== load) return
    bar.hidden = false
    requestAnimationFrame(() => {
      if (bar.getAttribute('loading') === load) show(bar, 'p25')
    })
  }, SHOWN_AFTER)
}

function finish(bar: HTMLElement): void {
  bar.setAttribute('loading', 'false')
  if (!bar.classList.contains('p25')) {
    bar.hidden = true
    return
  }
  show(bar, 'p100')
  setTimeout(() => {
    if (!bar.classList.contains('p100')) return
    show(bar, 'p0')
    bar.hidden = true
  }, FINISHES_WITHIN)
}

/** The line across the top of a tab whose page takes long to load. */
export const progressBar = {
  create(): HTMLElement {
    const bar = make('div', 'progress-bar p0')
    bar.hidden = true
    return make('div', 'progress-bar-container', bar)
  },

  update(bar: HTMLElement, status: 'start' | 'finish'): void {
    if (status === 'start') start(bar)
    else finish(bar)
  },
}
