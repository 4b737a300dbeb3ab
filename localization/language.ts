import type { translations } from './languages/en-US.ts'

/** A text of this program's own that holds markup. */
export interface Markup {
  readonly unsafeHTML: string
}

type English = typeof translations

export type StringId = keyof English
export type MarkupId = { [Id in StringId]: English[Id] extends string ? never : Id }[StringId]
export type TextOf<Id extends StringId> = Id extends MarkupId ? Markup : string

/** What a language says for an id. All but English may leave an id out, or hold a place for it with null. */
type Translation<Id extends StringId> = Id extends MarkupId
  ? { readonly unsafeHTML: string | null } | null
  : string | null

export type Translations = { readonly [Id in StringId]?: Translation<Id> }

export interface Language {
  /** As the Settings page lists it. */
  readonly name: string
  /** The language code, such as "pt-BR". */
  readonly identifier: string
  /** Present when the language is written from right to left. */
  readonly rtl?: true
}
