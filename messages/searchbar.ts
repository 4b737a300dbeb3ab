import { fromWindow } from './define.ts'

/** A search shortcut of DuckDuckGo. */
export interface RemoteBang {
  /** With its exclamation mark. */
  phrase: string
  snippet: string
  score: number
  /** The address of its icon. */
  image?: string
}

/** What DuckDuckGo knows about a text. Texts that it leaves out are empty. */
export interface InstantAnswer {
  AnswerType: string
  /** For some types a record: the currencies of a country by their codes. */
  Answer: string | Record<string, string>
  /** Some of these records have a title. */
  answerTitle: string
  Abstract: string
  AbstractURL: string
  Heading: string
  Image: string
  ImageIsLogo: boolean
  Entity: string
  /** `Result` holds markup. */
  RelatedTopics: { Result: string; Text: string; FirstURL: string }[]
  Results: { FirstURL: string }[]
}

/**
 * Questions about a typed text that the main process puts to services on the Internet: a window names the service
 * and never an address. They fail when the service does not answer in time.
 */
export const searchbarMessages = {
  /** Answers what the search engine of that name proposes. */
  getSearchSuggestions: fromWindow<{ engine: string; text: string }, string[]>(),
  getRemoteBangs: fromWindow<string, RemoteBang[]>(),
  getInstantAnswer: fromWindow<string, InstantAnswer>(),
  /** The text that the list answers now, empty once it is closed. */
  typedText: fromWindow<string>(),
}
