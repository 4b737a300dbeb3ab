import { isRecord } from '../../messages/define.ts'
import type { InstantAnswer, RemoteBang } from '../../messages/searchbar.ts'

type Members = Record<string, unknown>

const text = (value: unknown): string => (typeof value === 'string' ? value : '')
const objects = (value: unknown): Members[] =>
  Array.isArray(value) ? value.filter(item => isRecord(item)) : []

const textsOf = (members: Members): Record<string, string> =>
  Object.fromEntries(
    Object.entries(members).filter((member): member is [string, string] => text(member[1]) !== ''),
  )

/** Reads the OpenSearch suggestions form: the typed text, then the list of suggested ones. */
export function readSuggestions(answer: unknown): string[] {
  const list: unknown = Array.isArray(answer) ? answer[1] : undefined
  return Array.isArray(list) ? list.filter(suggestion => text(suggestion) !== '') : []
}

export function readBangs(answer: unknown): RemoteBang[] {
  return objects(answer)
    .filter(({ phrase }) => text(phrase).startsWith('!'))
    .map(({ phrase, snippet, score, image }) => ({
      phrase: text(phrase),
      snippet: text(snippet),
      score: typeof score === 'number' ? score : 0,
      image: text(image) || undefined,
    }))
}

export function readInstantAnswer(answer: unknown): InstantAnswer {
  if (!isRecord(answer)) throw new Error('The answer has an unknown form')
  const { Answer } = answer
  return {
    AnswerType: text(answer.AnswerType),
    Answer: isRecord(Answer) ? textsOf(Answer) : text(Answer),
    answerTitle: isRecord(Answer) && isRecord(Answer.data) ? text(Answer.data.title) : '',
    Abstract: text(answer.Abstract),
    AbstractURL: text(answer.AbstractURL),
    Heading: text(answer.Heading),
    Image: text(answer.Image),
    ImageIsLogo: Boolean(answer.ImageIsLogo),
    Entity: text(answer.Entity),
    // Some of the topics are groups of others and have no address.
    RelatedTopics: objects(answer.RelatedTopics)
      .filter(({ FirstURL }) => text(FirstURL))
      .map(({ Result, Text, FirstURL }) => ({
        Result: text(Result),
        Text: text(Text),
        FirstURL: text(FirstURL),
      })),
    Results: objects(answer.Results).map(({ FirstURL }) => ({ FirstURL: text(FirstURL) })),
  }
}
