import { fill, l } from '../../localization/index.ts'
import { platform } from '../../platform/index.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import type { SignIn, SignInQuestion } from '../../platform/requests.ts'
import { outwaitTyping, whenShown } from '../windows/attention.ts'
import { createPrompt } from '../windows/dialogs.ts'

type Answer = ReturnType<SignIn>

interface Question {
  answer: Answer
  /** How many requests wait for it. */
  waiting: number
  /** None does any more. */
  over: AbortController
}

/** A page's pictures all ask at once: one answer serves them. */
const underWay = new WeakMap<object, Map<string, Question>>()
const WITHOUT_PAGE = {}

async function ask(origin: string, page: PageView | undefined, signal: AbortSignal): Answer {
  if (page && !(await whenShown(page))) return undefined
  // A picture can ask for it at any time, and words meant for the page would go to the picture's site.
  const isUnexpected = page?.window && (await outwaitTyping(page.window))
  if (page && !(await whenShown(page))) return undefined
  const answer = await createPrompt({
    parent: page?.window,
    title: fill(l('loginPromptTitle'), { '%h': new URL(origin).host }),
    values: [
      { placeholder: l('username'), id: 'username', type: 'text' },
      { placeholder: l('password'), id: 'password', type: 'password' },
    ],
    ok: l('dialogConfirmButton'),
    cancel: l('dialogSkipButton'),
    width: 400,
    height: 200,
    isUnexpected,
    signal,
  })
  if (answer === '') return undefined
  const { username = '', password = '' } = answer
  return { username, password }
}

/** Asks for the name and password that a site or proxy wants. */
export async function signIn({ origin, scheme, realm, isProxy, request }: SignInQuestion): Answer {
  if (scheme.toLowerCase() !== 'basic') return undefined
  const asker = platform.pages.withFrame(request.frameId)
  if (asker?.isUnattended) return undefined
  // The proxy is the user's own, whichever page needs it.
  const page = isProxy ? undefined : asker
  const isOfShownSite = () =>
    platform.pages.all().some(({ window, url }) => window && url.startsWith(`${origin}/`))
  // A service worker asks without a page.
  if (!isProxy && !page && !isOfShownSite()) return undefined

  const questions = underWay.get(page ?? WITHOUT_PAGE) ?? new Map<string, Question>()
  underWay.set(page ?? WITHOUT_PAGE, questions)
  const key = `${origin} ${realm}`
  const over = new AbortController()
  const question = questions.get(key) ?? { answer: ask(origin, page, over.signal), waiting: 0, over }
  questions.set(key, question)
  question.waiting++
  // The next page may have asked the same by now.
  const forget = () => questions.get(key) === question && questions.delete(key)
  const stop = platform.pages.onceLeft(request.frameId, () => {
    if (--question.waiting > 0) return
    forget()
    question.over.abort()
  })
  return question.answer.finally(() => {
    stop()
    forget()
  })
}
