import { isRecord } from '../../messages/define.ts'
import type { InstantAnswer, RemoteBang } from '../../messages/searchbar.ts'
import { asText } from '../util/json.ts'

type Members = Record<string, unknown>

const objects = (value: unknown): Members[] =>
  Array.isArray(value) ? value.filter(item => isRecord(item)) : []

const textsOf = (members: Members): Record<string, string> =>
  Object.fromEntries(
    Object.entries(members).filter((member): member is [string, string] => asText(member[1]) !== ''),
  )

/** Reads the OpenSearch suggestions form: the typed text, then the list of suggested ones. */
export function readSuggestions(answer: unknown): string[] {
  const list: unknown = Array.isArray(answer) ? answer[1] : undefined
  return Array.isArray(list) ? list.filter(suggestion => asText(suggestion) !== '') : []
}

export function readBangs(answer: unknown): RemoteBang[] {
  return objects(answer)
    .filter(({ phrase }) => asText(phrase).startsWith('!'))
    .map(({ phrase, snippet, score, image }) => ({
      phrase: asText(phrase),
      snippet: asText(snippet),
      score: typeof score === 'number' ? score : 0,
      image: asText(image) || undefined,
    }))
}

export function readInstantAnswer(answer: unknown): InstantAnswer {
  if (!isRecord(answer)) throw new Error('The answer has an unknown form')
  const { Answer } = answer
  return {
    AnswerType: asText(answer.AnswerType),
    Answer: isRecord(Answer) ? textsOf(Answer) : asText(Answer),
    answerTitle: isRecord(Answer) && isRecord(Answer.data) ? asText(Answer.data.title) : '',
    Abstract: asText(answer.Abstract),
    AbstractURL: asText(answer.AbstractURL),
    Heading: asText(answer.Heading),
    Image: asText(answer.Image),
    ImageIsLogo: Boolean(answer.ImageIsLogo),
    Entity: asText(answer.Entity),
    // Some of the topics are groups of others and have no address.
    RelatedTopics: objects(answer.RelatedTopics)
      .filter(({ FirstURL }) => asText(FirstURL))
      .map(({ Result, Text, FirstURL }) => ({
        Result: asText(Result),
        Text: asText(Text),
        FirstURL: asText(FirstURL),
      })),
    Results: objects(answer.Results).map(({ FirstURL }) => ({ FirstURL: asText(FirstURL) })),
  }
}
