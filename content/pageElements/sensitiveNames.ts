const SENSITIVE_WORD =
  /\b(otp|cvv|cvc|(?:security|recovery|backup|verification|2fa|\d.?digit).?code|sicherheitscode|pin|pass(?:phrase|code)|(?:api|private).?(?:key|token|schlüssel)|secret)\b/i
/** Also inside a longer name, such as "credit_card_number". */
const CARD_NUMBER = /(?<!dis)card.?num/i
/** Who sets somebody else's password often sees it. "Password hint" and "Token name" are for none. */
const PASSWORD =
  /(?:passw(?:or[dt]|d)|kennwort|wachtwoord|contrase[ñn]a|senha|mot.de.passe|hasło|token)(?!i?[sz]|.?(?:hint|name|reset|recovery|e-?mail|policy|length|limit|count|type|manager))/i

/** Whether a field is for a password, a one-time code, a card's number, a key or the like, by its `autocomplete` and its names. */
export const isSensitive = (autocomplete: string, names: readonly string[]): boolean =>
  /one-time-code|cc-/i.test(autocomplete) ||
  names.some(name => [SENSITIVE_WORD, CARD_NUMBER, PASSWORD].some(words => words.test(name)))
