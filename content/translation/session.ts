import { translate } from './translate.ts'

async function run(session: number, lang: string): Promise<void> {
  let answer: (texts: string[] | undefined) => void = () => {}
  const stops = [
    corvellaPage.on('translation-response', response => {
      if (response.session === session) answer(response.translatedText)
    }),
    corvellaPage.on('translationEnded', ended => {
      if (ended === session) answer(undefined)
    }),
  ]
  corvellaPage.send('page-translation-session-create', session)
  await translate(
    lang,
    query =>
      new Promise(resolve => {
        answer = resolve
        corvellaPage.send('translation-request', { session, query, lang })
      }),
  )
  for (const stop of stops) stop()
}

/** Translates the page when the program says so. */
export function awaitTranslation(): void {
  if (corvellaPage.isTopFrame) corvellaPage.on('translate-page', ({ session, lang }) => run(session, lang))
}
