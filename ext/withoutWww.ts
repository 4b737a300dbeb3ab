/** The host by which people know a site. Sub-domains other than "www" are sites of their own. */
export const withoutWww = (host: string): string => host.replace(/^www\./i, '')
