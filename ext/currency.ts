const CODES =
  'AED|ARS|AUD|BAM|BGN|BRL|CAD|CHF|CLP|CNY|COP|CZK|DKK|EGP|EUR|GBP|HKD|HUF|IDR|ILS|INR|ISK|JPY|KES|KRW|MKD|MXN|MYR|' +
  'NGN|NOK|NZD|PKR|PLN|PYG|RON|RSD|RUB|SAR|SEK|SGD|THB|TWD|UAH|USD|UYU|VND|ZAR'
/** A currency as prices name it, for regular expressions with the flag "u". */
export const CURRENCY = String.raw`(?:[\p{Sc}円元원]|(?<!\p{L})(?:${CODES}|TL|Rp|[Ee]ur(?:os?)?|[Kk]r|[Kk]č|zł|лв|грн|Ft|[Ll]ei|din|đ)(?!\p{L}))`
