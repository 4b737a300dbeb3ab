/**
 * With these permissions an extension would reach private tabs or their traces, the interface, the user's own proxy, or
 * the browser's own extensions. The last would seem to work, but the engine takes none of our tabs for a tab.
 */
export const WITHHELD = [
  ...['debugger', 'desktopCapture', 'downloads', 'downloads.open', 'downloads.ui', 'favicon', 'history'],
  ...['management', 'pageCapture', 'processes', 'proxy', 'search', 'sessions', 'tabCapture'],
  ...['topSites', 'webAuthenticationProxy', 'userScripts'],
]
