import type { Act } from './stage.ts'

const javascript = (body: string) => ({ headers: { 'Content-Type': 'text/javascript' }, body })

/** A page that tells how it was asked for. The folder's number in the referrer differs between the browsers. */
const TELLS_ITS_REQUESTS = `<script>seen('target').then(all => report({
  requests: all.map(each => ({ ...each, referer: each.referer?.replace(/\\/\\d+\\/.*/, '/page') })),
  hasOpener: opener !== null,
  entries: history.length,
  load: performance.getEntriesByType('navigation')[0].type,
}))</script>`

/** The page that is only passed through must not be taken for the one to click. */
const NUMB = `addEventListener('mousemove', event => event.stopPropagation(), true)`

/** Gives the other site a cookie that no link from here may carry, and one that every link does. */
const withCookies = (act: Act): Act => ({
  ...act,
  html: `<script>if (!location.search) { ${NUMB}; location.replace('OTHER/cookies') }</script>${act.html ?? ''}`,
  files: {
    target: TELLS_ITS_REQUESTS,
    cookies: `<script>
      ${NUMB}
      document.cookie = 'strict=1; SameSite=Strict'
      document.cookie = 'lax=1; SameSite=Lax'
      location.replace(location.href.replace('localhost', '127.0.0.1').replace('cookies', '?again'))
    </script>`,
  },
})

/** What must come out the same in plain Chromium and in a tab. */
export const everydayPages: Record<string, Act> = {
  'workers and worklets of every kind start': {
    script: `return Promise.all([
      heard(new Worker('worker.js')),
      heard(new Worker('worker.js', { type: 'module' })),
      heard(new Worker(URL.createObjectURL(new Blob(['postMessage("blob")'])))),
      heard(new Worker('nesting.js')),
      heard(new SharedWorker('shared.js').port),
      navigator.serviceWorker.register('empty.js').then(() => 'service'),
      new AudioContext().audioWorklet.addModule('empty.js').then(() => 'audio'),
      CSS.paintWorklet.addModule('empty.js').then(() => 'paint'),
    ])`,
    files: {
      'worker.js': javascript('postMessage("worker")'),
      'nesting.js': javascript('new Worker("worker.js").onmessage = () => postMessage("nested")'),
      'shared.js': javascript('onconnect = event => event.ports[0].postMessage("shared")'),
      'empty.js': javascript(''),
    },
  },

  'a worker starts in a frame of another site': {
    html: '<iframe src="OTHER/frame"></iframe>',
    files: {
      frame: '<script>heard(new Worker("worker.js")).then(report)</script>',
      'worker.js': javascript('postMessage("worker")'),
    },
  },

  "a real editor finds a fault in TypeScript with its worker's help": {
    html: '<div id="go"></div><script src="/npm/monaco-editor/min/vs/loader.js"></script>',
    script: `require.config({ paths: { vs: location.origin + '/npm/monaco-editor/min/vs' } })
      await new Promise(done => require(['vs/editor/editor.main'], done))
      monaco.editor.create(go, { language: 'typescript', value: 'const count: number = "one"' })
      await new Promise(done => monaco.editor.onDidChangeMarkers(done))
      return monaco.editor.getModelMarkers({}).map(marker => marker.message)`,
  },

  'a link into a new tab': withCookies({
    click: 1,
    html: '<a id="go" target="_blank" href="OTHER/target"></a>',
  }),

  'a middle click on a link': withCookies({ click: 2, html: '<a id="go" href="OTHER/target"></a>' }),

  'a middle click on a link without a referrer': {
    click: 2,
    html: '<a id="go" rel="noreferrer" href="OTHER/target"></a>',
    files: { target: TELLS_ITS_REQUESTS },
  },

  'a form into a new tab': {
    click: 1,
    html: '<form method="post" target="_blank" action="OTHER/target"><button id="go" name="pay" value="5"></form>',
    files: { target: TELLS_ITS_REQUESTS },
  },

  'a window without features': withCookies({ click: 1, script: 'window.open("OTHER/target")' }),

  'a window keeps what its opener gave it before the load': {
    click: 1,
    script: `const opened = window.open('target', 'report', 'width=400,height=400')
      opened.gift = 'kept'
      await new Promise(done => { opened.onload = done })
      return [opened.gift, opened.document.title, opened.name]`,
    files: { target: '<title>target</title>' },
  },

  'a sign-in window answers its opener and closes': {
    click: 1,
    script: `const opened = window.open('OTHER/away', 'auth', 'width=400,height=400')
      const token = await heard(window)
      while (!opened.closed) await pause(20)
      return token`,
    files: {
      away: { status: 302, headers: { Location: 'OTHER/back' } },
      back: '<script>opener.postMessage("token", "*"); close()</script>',
    },
  },

  'a window with a document that the page has made': {
    click: 1,
    script: `const made = new Blob(['<script>opener.postMessage(location.protocol)<\\/script>'], { type: 'text/html' })
      window.open(URL.createObjectURL(made))
      return heard(window)`,
  },

  "a sandboxed frame's window stays in the sandbox": {
    click: 1,
    html: '<iframe id="go" sandbox="allow-scripts allow-popups" src="frame"></iframe>',
    files: {
      frame: '<a id="go" target="_blank" href="target"></a>',
      target: '<script>report(origin)</script>',
    },
  },

  'entries that the first page adds at once': {
    script: `history.pushState(1, '', '#a')
      history.pushState(2, '', '#b')
      await pause(1000)
      history.back()
      await new Promise(done => { onpopstate = done })
      return [history.state, location.hash, navigation.entries().length]`,
  },

  'storage of every kind': {
    script: `localStorage.kept = sessionStorage.kept = document.cookie = 'kept=1'
      const cache = await caches.open('kept')
      await cache.put('kept', new Response('cached'))
      const database = await new Promise(done => { indexedDB.open('kept').onsuccess = event => done(event.target.result) })
      const file = await (await navigator.storage.getDirectory()).getFileHandle('kept', { create: true })
      return [localStorage.kept, sessionStorage.kept, document.cookie, await (await cache.match('kept')).text(), database.name, file.name]`,
  },

  'what a page sees of the browser': {
    script: `return {
      isRobot: navigator.webdriver,
      languages: navigator.languages,
      agent: navigator.userAgent,
      brands: [navigator.userAgentData.brands, (await seen(''))[0]['sec-ch-ua']],
      isTop: top === self,
      // Four of them are absent here, as the engine refuses a tab what they promise.
      globals: Object.getOwnPropertyNames(window)
        .filter(name => !/^(show(OpenFile|SaveFile|Directory)Picker|documentPictureInPicture)$/.test(name)).sort(),
    }`,
  },
}
