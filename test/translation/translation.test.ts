import assert from 'node:assert/strict'
import { createHash } from 'node:crypto'
import { after, before, test } from 'node:test'
import { build } from 'esbuild'
import { type Browser, startBrowser, type TabPage } from '../support/browser.ts'
import { openProxiedWeb, type ProxiedWeb, type Route } from '../support/proxiedWeb.ts'
import { visit } from '../support/tabs.ts'
import { becomes } from '../support/wait.ts'

const GERMAN =
  'Der Leuchtturmwärter stieg jeden Abend die Treppe hinauf und schrieb das Wetter in ein dickes Buch.'
const FRENCH =
  'Le gardien du phare montait chaque soir les marches et notait le temps dans un très gros livre. '
const MODELS = '127.0.0.1/translation-models-v1'

const paragraph = (id: string) => `<p id="${id}" style="height: 200vh">${id} ${'word '.repeat(100)}</p>`
const model = (modelType: string) =>
  Object.fromEntries(
    ['model', 'vocab', 'lex'].map(part => [
      part,
      {
        name: `${part}.bin`,
        modelType,
        expectedSha256Hash: createHash('sha256').update('the model').digest('hex'),
      },
    ]),
  )
const forgedFile: Route = response => response.end('another model')

let web: ProxiedWeb
let browser: Browser
let registryStatus = 200

before(async () => {
  web = await openProxiedWeb({
    'a.example/mixed': `<meta charset="utf-8"><p> ${GERMAN} </p><p>${GERMAN.repeat(5)}</p><p>${FRENCH.repeat(3)}</p>`,
    'a.example/long': `<title>A title</title>${['above', 'shown', 'below', 'selected'].map(paragraph).join('')}
      <p id="rest"> spaced <b>12 ab</b><code>code</code><i hidden>hidden</i><i>loop</i></p>
      <iframe srcdoc="framed"></iframe>`,
    [`${MODELS}/registry.json`]: response =>
      response.writeHead(registryStatus).end(JSON.stringify({ deen: model('prod'), fren: model('dev') })),
    ...Object.fromEntries(['model', 'vocab', 'lex'].map(part => [`${MODELS}/deen/${part}.bin`, forgedFile])),
  })
  browser = await startBrowser({
    settings: web.settings,
    environment: { CORVELLA_TEST_MODEL_SERVER: web.address },
  })
})

after(async () => {
  await browser.close()
  web.close()
})

const translateInto = (lang: string) =>
  browser.evaluate(
    `pageTranslations.translateInto(document.querySelector('.tab-item.active').dataset.tab, '${lang}')`,
  )

async function servicePages(page: TabPage): Promise<number> {
  const { targetInfos } = (await page.command('Target.getTargets', {})) as { targetInfos: { url: string }[] }
  return targetInfos.filter(({ url }) => url.includes('/translateService/index.html')).length
}

const askedFor = () => [...new Set(web.heard.filter(path => path.startsWith(MODELS)))].sort()

test('the selection is rewritten first, then what is on screen, and code never', async () => {
  const page = await visit(browser, 'http://a.example/long')
  const { outputFiles } = await build({
    entryPoints: ['content/translation/translate.ts'],
    bundle: true,
    write: false,
    globalName: 'translation',
  })
  await page.evaluate(outputFiles[0]!.text)
  const order = await page.evaluate(`(async () => {
    shown.scrollIntoView()
    getSelection().selectAllChildren(selected)
    const order = []
    await translation.translate('de', async query => {
      order.push(query.map(text => text.trim().split(' ')[0]).join())
      return query.map(text => (text === 'loop' ? text.repeat(21) : text.trim().toUpperCase()))
    })
    return order
  })()`)
  assert.deepEqual(order, ['selected', 'shown', 'A,above', 'below', 'spaced,loop,framed'])
  assert.deepEqual(
    await page.evaluate('[document.title, rest.textContent, frames[0].document.body.textContent]'),
    ['A TITLE', ' SPACED 12 abcodehiddenloop', 'FRAMED'],
  )
})

test('without a registry the service ends, and the page keeps its text', async () => {
  registryStatus = 500
  const page = await visit(browser, 'http://a.example/mixed')
  const text = await page.evaluate('document.body.textContent')
  await translateInto('en')
  await becomes(askedFor, [`${MODELS}/registry.json`])
  await becomes(() => servicePages(page), 0)
  assert.equal(await page.evaluate('document.body.textContent'), text)
})

test('the engine takes neither a forged model nor an unfinished one', async () => {
  registryStatus = 200
  const page = await visit(browser, 'http://a.example/mixed')
  const text = await page.evaluate<string>('document.body.textContent')
  await browser.evaluate(`for (const guest of document.querySelectorAll('controlledframe')) {
    guest.addEventListener('consolemessage', ({ message }) => { globalThis.logged = message })
  }`)
  await translateInto('en')
  await becomes(() => browser.evaluate('globalThis.logged'), `translated ${text.length} chars`)
  assert.deepEqual(
    askedFor(),
    ['deen/lex.bin', 'deen/model.bin', 'deen/vocab.bin', 'registry.json'].map(file => `${MODELS}/${file}`),
  )
  assert.equal(await page.evaluate('document.body.textContent'), text)
  assert.equal(await servicePages(page), 1)
})
