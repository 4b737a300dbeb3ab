const ERROR_PAGE = 'zuli://app/pages/error/index.html'

/** The page that stands in place of one that could not be shown. */
export const errorPageFor = (code: string | number, url: string): string =>
  `${ERROR_PAGE}?ec=${encodeURIComponent(code)}&url=${encodeURIComponent(url)}`

export const isErrorPage = (url: string): boolean => url.startsWith(ERROR_PAGE)
