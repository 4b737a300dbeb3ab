/** Where the About page fetches what it lists. */
export const VERSIONS = '/pages/about/versions.json'

export type AboutVersions = Record<'app' | 'chrome' | 'node' | 'v8' | 'os', string>
