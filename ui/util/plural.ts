import { startRecord } from './ipc.ts'

export const count = (number: number): string => number.toLocaleString(startRecord.language)

/** A number with its noun: "1 match", "1,200 matches". */
export const plural = (number: number, one: string, many = `${one}s`): string =>
  `${count(number)} ${number === 1 ? one : many}`
