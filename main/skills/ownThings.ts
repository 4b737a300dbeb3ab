import { isMonth, withoutDates } from '../../ext/passingTexts.ts'
import { NEW_NUMBER, type SkillStep, type StepTarget } from '../../messages/skills.ts'
import { MIN_LENGTH } from './mentions.ts'
import { askedName } from './steps.ts'
import { asWord } from './told.ts'

/** A shorter one without a mark can be that of a step, or an amount. */
export const THING_NUMBER = /#\d+|\d{3,}/g

const SEARCH = /search|find|filter|query|such|cherch|busc|cerca|zoek|szuk|^q$/i

/** Whether it is a field or a button to search with: what is found by a text was there before. */
export const isSearch = ({ type = '', label = '', aria = '', ph = '', name = '', text = '' }: StepTarget) =>
  [type, label, aria, ph, name, text].some(each => SEARCH.test(each))

/**
 * What the task itself makes, such as "Order 501", has a number each time that no step before has told. On a page of its own
 * any number will do. In a list, the one of the recording still stands beside it, and only the agent knows which is which:
 * it is known there by a text that the task has sent.
 */
export function leaveOwnThings() {
  let filled: string[] = []
  let isSent = false
  let known = ''
  const written = new Set<string>()
  const made = new Set<string>()
  const newNumbers = (text: string) => {
    const lines = text.split('\n').filter(line => !isMonth(line))
    return (withoutDates(lines.join('\n')).match(THING_NUMBER) ?? []).filter(
      number => !known.includes(number),
    )
  }
  const isOwnInList = ({ text = '', row = '', href }: StepTarget) => {
    const lines = `${text}\n${row}`.toLowerCase().split('\n')
    const isNamed = lines.some(line => written.has(line))
    // The address of a link is that of the recorded one, whatever it says.
    if (isNamed && href !== undefined) return true
    // A whole row can be what is clicked.
    const holdsName = [...written].some(each => each.length >= MIN_LENGTH && asWord(each, 'iu').test(text))
    return (isNamed || holdsName) && newNumbers(lines.join('\n')).length > 0
  }
  return (step: SkillStep, value: string): SkillStep => {
    const el = 'el' in step ? step.el : undefined
    const { group = '', href } = el ?? {}
    const isLeft = el !== undefined && isOwnInList(el)
    if (el?.alone && isSent) for (const number of newNumbers(group)) made.add(number)
    if (step.t === 'navigate' || href || (step.t === 'click' && isSearch(step.el))) {
      filled = []
      isSent = false
    } else if (step.t === 'type' || step.t === 'select') {
      const isOther = isSearch(step.el) || (step.t === 'type' && step.besidePassword)
      const name = askedName(step)
      if (!isOther && value) filled.push(name ? `{${name}}` : value)
    } else if (step.t !== 'login') {
      for (const text of filled) written.add(text.toLowerCase())
      isSent ||= step.t === 'click' && group !== '' && filled.length > 0
    }
    known += JSON.stringify(step) + value
    if (isLeft) return { ...step, isOwn: true }
    if (!el?.alone || made.size === 0) return step
    const told = group.replace(THING_NUMBER, number =>
      made.has(number) ? number.replace(/\d+/, NEW_NUMBER) : number,
    )
    return { ...step, el: { ...el, group: told } } as SkillStep
  }
}
