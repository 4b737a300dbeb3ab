import type { Json } from '../../messages/define.ts'

/** A command for the search bar that the user has defined. */
export type CustomCommand = {
  /** Without the "!" that it is typed with. */
  phrase: string
  snippet: string
  /** "%s" stands for the words typed after the command. */
  redirect: string
}

export function readCommands(stored: Json | undefined): CustomCommand[] {
  if (!Array.isArray(stored)) return []
  const text = (value: unknown) => (typeof value === 'string' ? value : '')
  return stored.flatMap(entry => {
    if (typeof entry !== 'object' || entry === null || Array.isArray(entry)) return []
    return { phrase: text(entry.phrase), snippet: text(entry.snippet), redirect: text(entry.redirect) }
  })
}

/** The list with the command at its end, in place of the one saved before and of any other with its phrase. */
export const withCommand = (
  list: readonly CustomCommand[],
  command: CustomCommand,
  savedPhrase: string,
): CustomCommand[] => [
  ...list.filter(({ phrase }) => phrase !== savedPhrase && phrase !== command.phrase),
  command,
]

export const withoutPhrase = (list: readonly CustomCommand[], phrase: string): CustomCommand[] =>
  list.filter(other => other.phrase !== phrase)
