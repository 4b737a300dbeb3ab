/** The query of the About page's address: the versions that the page lists, in its order. */
export const ABOUT_PARAMETERS = ['app', 'chrome', 'node', 'v8', 'os'] as const
export type AboutVersions = Record<(typeof ABOUT_PARAMETERS)[number], string>
