import { isWebAddress } from '../../ext/addresses.ts'
import type { Skill } from '../../messages/skills.ts'
import {
  isNumberMode,
  isTextMode,
  WATCH_ACTIONS,
  WATCH_INTERVALS,
  WATCH_MODES,
  type WatcherForm,
  type WatcherSettings,
} from '../../messages/watchers.ts'
import { textOf } from '../skills/steps.ts'
import { parsePrice } from './conditions.ts'

const MAX_ADDRESS = 2000

const oneOf = <Value>(allowed: readonly Value[], sent: unknown, usual: Value) =>
  allowed.find(each => each === sent) ?? usual

/** It is written like the picked price. What a litre costs is one and a bit. */
function asNumber(typed: string, picked: string): number | undefined {
  if (!/^\s*-?\d(?!\d*e\d)/i.test(typed)) return Number.parseFloat(typed)
  return parsePrice(typed, parsePrice(picked, /\/\s?(?:l|gal|kwh)/i.test(picked) ? 1 : undefined))
}

const isBlank = (text: string) => text.trim() === ''

/** Fails with the sentence about the first entry that won't do. */
export function readForm(form: WatcherForm, skills: readonly Skill[]): WatcherSettings {
  if (!isWebAddress(form.url) || !URL.canParse(form.url)) throw new Error('Watch a web page (http or https).')
  // Cut off, it would name another page.
  if (form.url.length > MAX_ADDRESS) throw new Error('That address is too long to watch.')
  const mode = oneOf(WATCH_MODES, form.mode, 'changes')
  const text = textOf(form.text, 200)
  if (isTextMode(mode) && isBlank(text)) throw new Error('Type the text to look for.')
  const number = isNumberMode(mode)
    ? (asNumber(String(form.number), String(form.selectorText)) ?? Number.NaN)
    : null
  if (number !== null && !Number.isFinite(number))
    throw new Error('Type the price or number to compare with.')

  const action = oneOf(WATCH_ACTIONS, form.action, 'notify')
  const skill = action === 'skill' ? skills.find(({ id }) => id === form.skillId) : undefined
  if (action === 'skill' && !skill) throw new Error('Choose a skill to run.')
  if (skill && !skill.unattended) {
    throw new Error(
      'That skill only runs while you watch. Turn on "Allow running without me" for it under Skills first.',
    )
  }
  const prompt = action === 'agent' ? textOf(form.prompt, 2000) : undefined
  if (prompt !== undefined && isBlank(prompt)) throw new Error('Tell the agent what to do when it triggers.')

  return {
    name: textOf(String(form.name ?? '').trim(), 80) || 'Watcher',
    url: form.url,
    selector: typeof form.selector === 'string' ? textOf(form.selector, 500) : '',
    row: form.row ? textOf(form.row, 2000) : undefined,
    width: Number(form.width) || undefined,
    selectorText: typeof form.selectorText === 'string' ? textOf(form.selectorText, 200) : '',
    mode,
    text,
    number,
    every: oneOf(WATCH_INTERVALS, form.every, 60),
    action,
    skillId: skill?.id,
    prompt,
  }
}

/** Whether the readings of the one say anything about the other. */
export const watchesSame = (one: WatcherSettings, other: WatcherSettings): boolean =>
  one.url === other.url && one.selector === other.selector && one.row === other.row && one.mode === other.mode
