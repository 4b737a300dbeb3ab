import { createServer } from 'node:http'
import { setTimeout as sleep } from 'node:timers/promises'
import { listen } from './listen.ts'

/** Stands in for all the services on the Internet that the browser asks about typed texts. */
export interface SearchServices {
  /** For the program's environment. */
  environment: NodeJS.ProcessEnv
  /** How long they take for a text, in ms. */
  delays: Map<string, number>
  /** The texts that they were asked about. */
  asked: string[]
  /** The texts that they have answered. */
  answered: string[]
  /** They answer with errors. */
  isBroken: boolean
  close(): void
}

const remoteBangs = [
  { phrase: '!w', snippet: 'Wikipedia', score: 100 },
  { phrase: '!wt', snippet: 'Wiktionary', score: 10 },
]

const instantAnswers: Record<string, object> = {
  '#ff8800': { AnswerType: 'color_code', Answer: 'Hex: #FF8800 ~ RGBA(255, 136, 0, 1)' },
  'capital of italy': {
    Heading: 'Rome',
    Abstract: 'Rome is the capital of Italy.',
    AbstractURL: 'https://en.wikipedia.org/wiki/Rome',
    Entity: 'location',
    Results: [{ FirstURL: 'https://www.rome.example/' }],
  },
}

function answerTo(text: string, query: URLSearchParams): unknown {
  if (query.get('format') === 'json') return instantAnswers[text] ?? {}
  if (query.get('type') === 'list') return [text, [`${text} one`, `${text} two`]]
  return remoteBangs.filter(({ phrase }) => phrase.startsWith(text))
}

export async function openSearchServices(): Promise<SearchServices> {
  const server = createServer(async (request, response) => {
    const { searchParams } = new URL(request.url ?? '', 'http://localhost')
    const text = searchParams.get('q') ?? ''
    services.asked.push(text)
    await sleep(services.delays.get(text) ?? 0)
    response.statusCode = services.isBroken ? 500 : 200
    response.end(JSON.stringify(answerTo(text, searchParams)))
    services.answered.push(text)
  })
  const { port, close } = await listen(server)
  const services: SearchServices = {
    environment: { CORVELLA_TEST_SERVICES: `http://127.0.0.1:${port}` },
    delays: new Map(),
    asked: [],
    answered: [],
    isBroken: false,
    close,
  }
  return services
}
