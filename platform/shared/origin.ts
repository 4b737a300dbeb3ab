/** Where the engine finds the browser's own pages. No web page can be there. */
export const ENGINE_ORIGIN = 'https://app.zuli.invalid'
