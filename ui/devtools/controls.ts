/** Its changes are read out. */
export const live = <Live extends HTMLElement>(element: Live): Live =>
  Object.assign(element, { ariaLive: 'polite' })
