import type { AgentPageScript } from '../../messages/agent.ts'
import { bringIntoView, chooseOptions, typeInto } from './controls.ts'
import { numbered } from './snapshot.ts'

export const locate: AgentPageScript['locate'] = (reader, id) => {
  const element = numbered(reader, id)
  const centre = element && bringIntoView(element)
  return centre ? { ...centre, tag: element.tagName.toLowerCase() } : null
}

export const typeText: AgentPageScript['typeText'] = (reader, id, text) => {
  const element = numbered(reader, id)
  return element ? typeInto(element, text) : 'gone'
}

export const selectOption: AgentPageScript['selectOption'] = (reader, id, option) => {
  const select = numbered(reader, id)
  if (!(select instanceof HTMLSelectElement)) return `Element ${id} is not a dropdown`
  const wanted = option.toLowerCase()
  const options = [...select.options]
  const chosen =
    options.find(({ label, value }) => label.toLowerCase() === wanted || value.toLowerCase() === wanted) ??
    options.find(({ label }) => label.toLowerCase().includes(wanted))
  if (!chosen) return `No option matching that. Options: ${options.map(({ label }) => label).join(' | ')}`
  chooseOptions(select, [chosen])
  return `Selected "${chosen.label}"`
}

export const scroll: AgentPageScript['scroll'] = direction => {
  scrollBy({ top: innerHeight * (direction === 'up' ? -0.85 : 0.85), behavior: 'instant' })
}
