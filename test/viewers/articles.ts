import { behindLogin, HTML, logIn, type Route, redirect } from '../support/proxiedWeb.ts'

const SENTENCES =
  'The keeper climbed the stairs at dusk, trimmed the wick, and wrote the weather into a book that nobody would ' +
  'read for a century. Ships passed, the lens turned, and the long night went by without a single word being said.'

const paragraphs = (count: number, text = SENTENCES) => `<p>${text}</p>`.repeat(count)

export const article = (title: string, more = '', head = ''): string => `<title>${title}</title>${head}
  <nav><a href="/">Home</a><a href="/world/">World</a><a href="/world/">Again</a><a href="/science/">Science</a>
    <a href="next">Beside</a><a href="http://other.example/far/">Far</a><a href="javascript:1">Script</a>
    <span class="social-links"><a href="/share/">Share</a></span></nav>
  <article><h1>${title}</h1>${paragraphs(2)}${more}${paragraphs(6)}</article>`

const PICTURE = `<svg xmlns="http://www.w3.org/2000/svg" width="900" height="300">
  <rect width="900" height="300" fill="#1d3557"/><circle cx="450" cy="150" r="70" fill="#f4d35e"/></svg>`

const picture: Route = response => response.writeHead(200, { 'Content-Type': 'image/svg+xml' }).end(PICTURE)

const LIGHTHOUSE = article(
  'The last &lt;lighthouse&gt; keeper of the north',
  `<figure><img src="lamp.svg"><figcaption>The lamp at night</figcaption></figure>
   <p>${SENTENCES} He kept a quagga.<sup><a id="mark" href="#note">1</a></sup> <a id="onward" href="../../shop">More</a></p>
   <h2>The long nights</h2>${paragraphs(14)}<p id="note">1. A footnote that stands far below, ${SENTENCES}</p>`,
  `<meta name="author" content="Ada Quill"><meta property="article:published_time" content="2019-01-31">`,
)

const RESERVED = 'https://app.zuli.invalid/pages/settings/index.html'

const HOSTILE = article(
  'A hostile article of some length',
  `<script>top.ran = 'script'</script>
   <p>${SENTENCES}<img src="x" onerror="top.ran = 'onerror'"><img src="https://app.zuli.invalid/icons.css">
     <img srcset="/a.png 1x,https://file.zuli.invalid/etc/a.png 2x"></p>
   <meta http-equiv="refresh" content="0; url=http://news.example/shop">
   <form action="/taken"><p>${SENTENCES}<input name="password" autofocus></p></form>
   <iframe src="https://www.youtube.com/embed/x"></iframe><p style="position: fixed">${SENTENCES}</p>
   <p>${SENTENCES} ${[
     'javascript:top.ran=1',
     'zuli://app/pages/settings/index.html',
     RESERVED,
     'https://APP.zuli.invalid./pages/about/index.html',
     'file:///etc/passwd',
     'data:text/html,a',
     'mailto:ada@news.example',
     '/detour',
   ]
     .map(href => `<a href="${href}">link</a>`)
     .join(' ')}</p>`,
)

/** "Маяк" in windows-1251, on a site that names itself in the page's title. */
const CYRILLIC = Buffer.from(
  article('\xcc\xe0\xff\xea', '', '<meta charset="windows-1251">').replace(
    '</title>',
    ' | \xd1\xe0\xe9\xf2</title>',
  ),
  'latin1',
)

export const articles: Record<string, Route> = {
  'news.example/': article('The front page, which has long texts too'),
  'news.example/favicon.ico': picture,
  'news.example/world/2020/lighthouse': LIGHTHOUSE,
  'news.example/world/2020/lamp.svg': picture,
  '127.0.0.1/lighthouse': LIGHTHOUSE,
  '127.0.0.1/lamp.svg': picture,
  'news.example/shop': `<title>Shop</title>${paragraphs(30, 'Socks, 3 €')}`,
  'news.example/empty': '',
  'news.example/second': article('Second'),
  'news.example/commented': `${article('Commented')}<textarea id="comment"></textarea>
    <a id="lamp" href="/world/2020/lamp.svg" download>The lamp</a>`,
  'news.example/form': '<title>Form</title><form method="post" action="sent"><button>Send</button></form>',
  'news.example/sent': (response, { method }) =>
    response.writeHead(200, HTML).end(article(method === 'POST' ? 'Sent' : 'Not sent')),
  'news.example/secret': article('Secret'),
  'news.example/hostile': HOSTILE,
  'news.example/detour': redirect(RESERVED.replace('https:', 'HTTPS:')),
  'news.example/short': redirect('http://other.example/long/story'),
  'news.example/cyrillic': response => response.writeHead(404, { 'Content-Type': 'text/html' }).end(CYRILLIC),
  'news.example/after-site': article('灯塔的最后一夜').replace('<title>', '<title>海港新闻 | '),
  'news.example/without-spaces': article('灯塔的最后一夜').replace('</title>', '-海港新闻</title>'),
  'other.example/long/story': article('Elsewhere', `<p>${SENTENCES}<a id="onward" href="next">Next</a></p>`),
  'club.example/login': logIn,
  'club.example/story': behindLogin(response => response.writeHead(200, HTML).end(article('For members'))),
}
