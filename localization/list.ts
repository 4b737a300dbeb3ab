import type { Language } from './language.ts'

/** In the order of the Settings page's list, which is that of the codes. The texts are in languages/, by code. */
export const languages: readonly Language[] = [
  { identifier: 'ar', name: 'Arabic', rtl: true },
  { identifier: 'ca', name: 'Català' },
  { identifier: 'cs', name: 'Česky' },
  { identifier: 'da', name: 'Dansk' },
  { identifier: 'de', name: 'Deutsch' },
  { identifier: 'en-US', name: 'English (United States)' },
  { identifier: 'es', name: 'Spanish' },
  { identifier: 'fa', name: 'Persian', rtl: true },
  { identifier: 'fr', name: 'Français' },
  { identifier: 'it', name: 'Italiano' },
  { identifier: 'ja', name: '日本語' },
  { identifier: 'ko', name: '한국어' },
  { identifier: 'nl', name: 'Dutch (Nederlands)' },
  { identifier: 'pl', name: 'Polski' },
  { identifier: 'pt-BR', name: 'Português (Brasil)' },
  { identifier: 'pt-PT', name: 'Portuguese (Portugal)' },
  { identifier: 'ru', name: 'Русский' },
  { identifier: 'sv', name: 'Svenska' },
  { identifier: 'th', name: 'ภาษาไทย' },
  { identifier: 'uk', name: 'Українська' },
  { identifier: 'zh-CN', name: '中文 (简体中文)' },
  { identifier: 'zh-TW', name: '中文 (繁體中文)' },
]
