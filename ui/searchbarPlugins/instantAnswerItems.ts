import { fill, l } from '../../localization/index.ts'
import type { InstantAnswer } from '../../messages/searchbar.ts'
import type { SearchbarItem } from '../searchbar/searchbarItem.ts'

const SITE = 'https://duckduckgo.com'
const ENCYCLOPEDIA = 'https://en.wikipedia.org/wiki/'
const MAP_SEARCH = 'https://www.openstreetmap.org/search?query='
const MAX_TOPICS = 3
const MAPPED = ['location', 'country', 'u.s. state', 'protected area']

const withoutMarkup = (text: string): string => text.replace(/<.*?>/gs, '')

/** How answers of some types are shown. */
const formats: Record<string, (typed: string, answer: InstantAnswer) => SearchbarItem> = {
  color_code(typed, { Answer }) {
    const text = String(Answer)
    return {
      title: typed,
      descriptionBlock: text.replace(/\n|\s~\s/g, ' · '),
      attribution: l('resultsFromDDG'),
      colorCircle: text.split(' ~ ').find(piece => piece.startsWith('RGBA')),
    }
  },

  currency_in(_typed, { Answer, answerTitle }) {
    const currencies = typeof Answer === 'string' ? undefined : Object.entries(Answer)
    return {
      title: currencies?.map(([code, name]) => `${name} (${code})`).join(', ') ?? String(Answer),
      descriptionBlock: answerTitle || l('DDGAnswerSubtitle'),
      attribution: l('resultsFromDDG'),
    }
  },
}

/** Whether the service answers the text itself, and does not only tell about its subject. */
export const isDirectAnswer = ({ AnswerType, Answer }: InstantAnswer): boolean =>
  Object.hasOwn(formats, AnswerType) || (typeof Answer === 'string' && Answer !== '')

/** The answer, or what its subject is. */
export function mainItem(typed: string, answer: InstantAnswer): SearchbarItem | undefined {
  const { AnswerType, Answer, Abstract, AbstractURL, Heading, Image, ImageIsLogo } = answer
  if (Object.hasOwn(formats, AnswerType)) return formats[AnswerType]!(typed, answer)
  if (!Abstract && !isDirectAnswer(answer)) return undefined
  return {
    icon: 'carbon:information',
    title: withoutMarkup(typeof Answer === 'string' ? Answer : '') || withoutMarkup(Heading),
    descriptionBlock: Abstract || l('DDGAnswerSubtitle'),
    attribution: l('resultsFromDDG'),
    url: AbstractURL || typed,
    image: Image && !ImageIsLogo ? new URL(Image, SITE).href : undefined,
  }
}

/** What the text can mean. */
export function topicItems({ RelatedTopics }: InstantAnswer): SearchbarItem[] {
  return RelatedTopics.slice(0, MAX_TOPICS).map(({ Result, Text, FirstURL }) => {
    const name = /.*>([^<]+)</s.exec(Result)?.[1] ?? Result
    const page = FirstURL.startsWith(`${SITE}/`)
      ? FirstURL.slice(SITE.length + 1).replace(/\/$/, '')
      : undefined
    return {
      icon: 'carbon:information',
      title: name,
      descriptionBlock: Text.replace(name, ''),
      url: page === undefined ? FirstURL : ENCYCLOPEDIA + page,
    }
  })
}

/** Leads to the place on a map, when it is one. */
export function mapItem({ Entity, Heading }: InstantAnswer): SearchbarItem | undefined {
  if (!MAPPED.includes(Entity)) return undefined
  return {
    icon: 'carbon:search',
    title: Heading,
    secondaryText: fill(l('searchWith'), { '%s': 'OpenStreetMap' }),
    classList: ['ddg-answer'],
    url: MAP_SEARCH + encodeURIComponent(Heading),
  }
}
