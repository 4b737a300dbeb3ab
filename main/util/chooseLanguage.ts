import { ENGLISH } from '../../localization/lookup.ts'

/** A language, perhaps a script, perhaps a region; then the end, or variants and an encoding. */
const LOCALE_NAME = /^([a-z]{2,3})(?:[-_][A-Z][a-z]{3})?(?:[-_]([A-Za-z]{2}|\d{3}))?(?:$|[-.@])/

/**
 * The language and region of a code or of a locale's name: "pt-BR" for "pt_BR.UTF-8". Nothing for anything else, as
 * `Intl` throws at it and sites would get it in a header.
 */
function languageCode(name: unknown): string | undefined {
  const [, language, region] = (typeof name === 'string' && LOCALE_NAME.exec(name)) || []
  if (!language || language === 'und') return undefined
  return region ? `${language}-${region.toUpperCase()}` : language
}

/** The user's choice, else the system's language. Linux desktops name that in LANGUAGE, apart from their formats. */
export function chooseLanguage(
  chosen: unknown,
  preferred = process.env.LANGUAGE ?? '',
  // All of `Intl` tells it, and this part loads the least.
  locale = new Intl.PluralRules().resolvedOptions().locale,
): string {
  return [chosen, ...preferred.split(':'), locale].map(languageCode).find(Boolean) ?? ENGLISH
}
