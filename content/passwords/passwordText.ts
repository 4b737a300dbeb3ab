let texts = new WeakMap<HTMLInputElement, string>()

/**
 * What a password's field held when the user last typed or pressed something. As it is sent, some pages encrypt it there
 * or write stars in its place.
 */
export const textOf = (field: HTMLInputElement): string => texts.get(field) || field.value

export const noteText = (field: HTMLInputElement): unknown => texts.set(field, field.value)

/** For a new press. A page may have made the user another password since the last one. */
export function noteTexts(fields: readonly HTMLInputElement[]): void {
  texts = new WeakMap(fields.map(field => [field, field.value]))
}
