const GOOGLE = 'google.com'

/** These sites see Chromium, and reach for what only an extension would put there. */
function addRuntime(): void {
  const warn = () => console.warn('chrome.runtime is not implemented')
  const port = { onMessage: { addListener: warn, removeListener: warn }, postMessage: warn, disconnect: warn }
  const page = window as { chrome?: { runtime?: object } }
  page.chrome ??= {}
  page.chrome.runtime ??= {
    connect() {
      warn()
      return port
    },
  }
}

/** A click on a file opens an empty window, writes into it, and only then sends it to the file. */
function openWhenAddressed(): void {
  const openWindow = open.bind(window)
  const substitute = {
    document: new Proxy(
      {},
      {
        get: () => () => document.createElement('div'),
        set() {
          console.warn('unpatched set')
          return true
        },
      },
    ),
    location: { replace: (url: string) => void openWindow(url) },
  }
  window.open = (url, ...rest) => (url ? openWindow(url, ...rest) : (substitute as unknown as Window))
}

/** Without it these sites follow their links in the plain way. */
function removeOpen(): void {
  Object.assign(window, { open: null })
}

/** One question for both, in place of two. */
function askForCameraAndMicrophone(): void {
  navigator.mediaDevices
    ?.getUserMedia({ video: true, audio: true })
    .then(stream => {
      for (const track of stream.getTracks()) track.stop()
    })
    .catch(console.warn)
}

/** Of these hosts; every other one of the domain gets `addRuntime` alone. */
const FIXES = new Map([
  [`hangouts.${GOOGLE}`, []],
  [`drive.${GOOGLE}`, [openWhenAddressed]],
  [`news.${GOOGLE}`, [addRuntime, removeOpen]],
  [`calendar.${GOOGLE}`, [addRuntime, removeOpen]],
  [`meet.${GOOGLE}`, [addRuntime, askForCameraAndMicrophone]],
])

/** In the page's own world: gives a few sites what they expect of a browser. */
export function applySiteFixes(hostname: string): void {
  if (hostname !== GOOGLE && !hostname.endsWith(`.${GOOGLE}`)) return
  for (const fix of FIXES.get(hostname) ?? [addRuntime]) fix()
}
