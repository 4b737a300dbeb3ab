import { isRecord } from '../../messages/define.ts'

/** Nothing for a text that is no JSON. */
export function parseJSON(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

// What comes from outside may be anything: these give the empty value in place of a wrong one.
export const asRecord = (value: unknown): Record<string, unknown> => (isRecord(value) ? value : {})
export const asList = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])
export const asText = (value: unknown): string => (typeof value === 'string' ? value : '')
