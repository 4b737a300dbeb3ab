const DATE_ELEMENT =
  '[itemprop*="dateCreated"], [itemprop*="datePublished"], [property="article:published_time"]'

const localDay = ([, year, month, day]: RegExpExecArray) =>
  new Date(Number(year), Number(month) - 1, Number(day))

export function parseDate(text: string | null | undefined): Date | undefined {
  // `Date` takes a day without a time for midnight in UTC, which is the day before in half of the world.
  const day = /^\s*(\d{4})-(\d\d)-(\d\d)\s*$/.exec(text ?? '')
  const date = new Date(text ?? '')
  if (Number.isNaN(date.getTime())) return undefined
  return day ? localDay(day) : date
}

/** When an article was published, by its markup or else by its address. */
export function extractDate(page: Document, address: URL): Date | undefined {
  const element = page.querySelector(DATE_ELEMENT)
  if (!element) {
    const day = /\/(\d{4})\/(\d{1,2})\/(\d{1,2})/.exec(address.href)
    return day ? localDay(day) : undefined
  }
  const texts = [element.getAttribute('content'), element.getAttribute('datetime'), element.textContent]
  const date = texts.map(parseDate).find(Boolean)
  if (!date) console.warn("the article's date is not valid")
  return date
}

export const formatDate = (date: Date): string =>
  date.toLocaleDateString(navigator.language, { year: 'numeric', month: 'long', day: 'numeric' })
