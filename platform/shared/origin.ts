/** Where the engine finds the browser's own pages. No web page can be there. */
export const ENGINE_ORIGIN = 'https://app.zuli.invalid'

/** Each local page has a host below this one. */
export const LOCAL_PAGES = 'zuli-file.invalid'

/** Also matches the hosts of local files and of extensions' pages, in whatever spelling. */
export const RESERVED_HOST = /(^|\.)zuli(-file)?\.invalid\.*$/i

/** Chromium's own, which it loads into the page of a PDF. It is no extension that anybody has installed. */
export const ENGINE_PDF_VIEWER = 'chrome-extension://mhjfbmdgcfjbbpaeojofohoefgiehjai/'
