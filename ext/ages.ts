export const LANGUAGES = ['en', 'de', 'fr', 'es', 'it', 'pt', 'nl']
const TIMES = ['second', 'minute', 'hour', 'day', 'week', 'month', 'year'] as const
export const TIME_UNIT = `(?:m?s|[mhdwy]|mo|mins?|hrs?|(?:${TIMES.join('|')})s?)(?!\\p{L})`

/** "yesterday" and "last week", in each language. */
export const timesNear = (count: number, unit: 'day' | 'week' | 'month'): string[] =>
  LANGUAGES.map(language => new Intl.RelativeTimeFormat(language, { numeric: 'auto' }).format(count, unit))

/** The patterns of "2 hours ago". */
export function agePatterns(): string[] {
  const ages = LANGUAGES.flatMap(language => {
    const age = new Intl.RelativeTimeFormat(language)
    return [1, 2].flatMap(count => TIMES.map(time => age.format(-count, time).replace(/\d/, '\\d+')))
  })
  return [
    '(?<!\\p{L})up (?:about an?|\\d+) ?\\p{L}+',
    `(?:(?<!\\p{L})(?:about )?(?:an?|a few) |(?:(?<!\\p{L})about )?\\d+ ?)${TIME_UNIT} ago`,
    `(?:${ages.join('|')})(?!\\p{L})`,
  ]
}

function readAges(): RegExp {
  // What was "Today, 14:02" is "Yesterday, 14:02".
  const days = [...timesNear(0, 'day'), ...timesNear(-1, 'day')].join('|')
  const withTime = `(?<!\\p{L})(?:${days})(?=\\P{L}{1,4}\\d?\\d:\\d\\d)`
  return new RegExp([...agePatterns(), 'just now', withTime].join('|'), 'giu')
}

let ages: RegExp | undefined

/** What a text says that is still true an hour or a day later. */
export function withoutAges(text: string): string {
  ages ??= readAges()
  return text.replace(ages, '')
}
