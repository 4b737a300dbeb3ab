import { parse } from 'node:path'

/** Names for several files that are called the same: "name.pdf", "name (2).pdf" and so on. */
export function numberedName(wanted: string, number: number): string {
  const { name, ext } = parse(wanted)
  return number === 1 ? wanted : `${name} (${number})${ext}`
}
