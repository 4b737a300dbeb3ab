import { fromContent, fromInternal, fromWindow } from './define.ts'

/** A session is one run through one page, with a service page of its own. The main process gives it its number. */
export interface TranslationRequest {
  session: number
  query: string[]
  /** The code of the language to translate into. */
  lang: string
}

export interface TranslationResponse {
  session: number
  /** In the order of the query. A text that could not be translated comes back as it was. */
  translatedText: string[]
}

/** Where the service page finds the model server, under its own origin. */
export const MODEL_SERVER = '/pages/translateService/server/'

export const translationMessages = {
  translatePage: fromWindow<{ tabId: string; lang: string }>(),
  /** Accepted once, from the document that was sent `translate-page` with this number. */
  'page-translation-session-create': fromContent<number>(),
  'translation-request': fromContent<TranslationRequest>(),
  /** From a service page: whether it can take requests. */
  translationServiceStarted: fromInternal<boolean>(),
  'translation-response': fromInternal<TranslationResponse>(),
}

export interface TranslationNotices {
  'translate-page': { session: number; lang: string }
  /** To the service page. */
  'translation-request': TranslationRequest
  'translation-response': TranslationResponse
  /** No more answers will come. */
  translationEnded: number
}
