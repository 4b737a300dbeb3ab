const SENSITIVE_WORD =
  /\b(otp|cvv|cvc|security.?code|\d.?digit.?code|pin|pass(?:phrase|code)|api.?(?:key|token)|secret)\b/i
/** Also inside a longer name, such as "credit_card_number". */
const CARD_NUMBER = /(?<!dis)card.?num/i

/** Whether a field is for a one-time code, a card's number, a key or the like, by its `autocomplete` and its names. */
export const isSensitive = (autocomplete: string, names: string): boolean =>
  /one-time-code|cc-/i.test(autocomplete) || SENSITIVE_WORD.test(names) || CARD_NUMBER.test(names)
