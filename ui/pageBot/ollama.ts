import type { OllamaModel } from '../../messages/pageBot.ts'

/** In billions of parameters. Smaller models make up prices and delivery times. */
const SMALLEST = 7
const UNITS: Record<string, number> = { K: 1e-6, M: 1e-3, B: 1, T: 1000 }

/** Reads sizes such as "8.3B" or "500M"; 0 for anything else. */
export function ollamaBillions(size: string): number {
  const [, number = '', unit = ''] = /^([\d.]+) *([a-z]?)/i.exec(size) ?? []
  return (Number.parseFloat(number) || 0) * (UNITS[unit.toUpperCase()] ?? 1)
}

export const ollamaUsable = (models: readonly OllamaModel[]): OllamaModel[] =>
  models.filter(({ size }) => ollamaBillions(size) >= SMALLEST)

/** What is said about the chosen model, and about those that are not offered. */
export function ollamaNote(
  models: readonly OllamaModel[],
  chosen: string,
): { text: string; isError: boolean } {
  const usable = ollamaUsable(models)
  const small = models.filter(model => !usable.includes(model))
  const names = small.map(({ name, size }) => `${name} (${size || 'size unknown'})`)
  const hidden = names.length > 0 ? ` Hidden because they are under 7B: ${names.join(', ')}.` : ''
  const model = usable.find(({ name }) => name === chosen)
  if (model) {
    const state = model.running
      ? 'Loaded in memory now.'
      : 'Ollama loads it on the first reply, which can take a minute.'
    return { text: `${model.name} (${model.size}). ${state}${hidden}`, isError: false }
  }
  const missing =
    models.length > 0
      ? 'No installed model is 7B or larger. Add one, for example: ollama pull qwen2.5:7b, then click Refresh.'
      : 'Ollama has no models yet. See the steps below.'
  return { text: missing + hidden, isError: models.length > 0 }
}
