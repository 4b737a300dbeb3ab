import type { Language } from './language.ts'

/** In the order of the Settings page's list, which is that of the codes. The texts are in languages/, by code. */
export const languages: readonly Language[] = [
  { identifier: 'ar', name: 'Arabic', rtl: true },
  { identifier: 'de', name: 'Deutsch' },
  { identifier: 'en-US', name: 'English (United States)' },
]
