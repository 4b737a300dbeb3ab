import { neighbours } from '../neighbours.ts'
import { isTurnedOn } from './boxes.ts'
import { followPress, forgetBrowsed, forgetChoices, reportOpeners } from './choices.ts'
import { forgetClicks, onClick, onPress } from './clicks.ts'
import { isWithinComponent } from './components.ts'
import { followFilling } from './filled.ts'
import { noteSent, peersOf, textsAbout } from './hits.ts'
import { onKey } from './keys.ts'
import { describe, forgetReports, report } from './report.ts'
import { followFieldTypes } from './secrets.ts'
import { isRegion, isTextField } from './targets.ts'
import {
  finishWriting,
  forgetWriting,
  noteInput,
  noteScripted,
  onEdit,
  onEntry,
  reportComponent,
  reportTyping,
  startWriting,
  takeForTyped,
} from './writing.ts'

function onChange({ target }: Event): void {
  if (isTextField(target)) reportTyping(target)
  if (!(target instanceof HTMLSelectElement)) return
  const el = describe(target)
  report({
    ...{ t: 'select', el, peers: peersOf(target, el), about: textsAbout(target) },
    value: [...target.selectedOptions].map(({ text }) => text.trim()).join('\n'),
  })
}

function onInput(event: Event): void {
  const { target, isTrusted } = event
  if (!isTrusted) return
  const isUsers = corvellaPage.isUsersDoing(event)
  if (!(isTextField(target) || isRegion(target))) {
    // The click that has turned a box is a step already.
    const isBox = target instanceof Element && isTurnedOn(target) !== undefined
    if (!isBox && isWithinComponent(event) && isUsers) reportComponent(target as Element)
  } else if (isUsers) {
    // Some lists have a field of their own, for the search in them.
    reportOpeners(target)
    forgetBrowsed()
    noteInput(target)
  } else noteScripted(target)
}

const ofUser =
  <Kind extends Event>(listener: (event: Kind) => void) =>
  (event: Kind) => {
    if (corvellaPage.isUsersDoing(event)) listener(event)
  }

const LISTENERS = {
  click: onClick,
  change: ofUser(onChange),
  keydown: ofUser(onKey),
  beforeinput: ofUser(onEdit),
  paste: ofUser(onEntry),
  input: onInput,
  focusout: ofUser(() => finishWriting()),
  pointerdown: ofUser(onPress),
  pointerup: ofUser(followPress),
}

let isRecording = false

function setRecording(isOn: boolean): void {
  if (isOn === isRecording) return
  isRecording = isOn
  for (const forget of [forgetReports, forgetWriting, forgetChoices, forgetClicks, noteSent]) forget()
  followFieldTypes(isOn)
  // Hears of each action before the recording does.
  followFilling(isOn)
  for (const [type, listener] of Object.entries(LISTENERS)) {
    if (isOn) addEventListener(type, listener as EventListener, true)
    else removeEventListener(type, listener as EventListener, true)
  }
}

function noteChoice(field: HTMLElement): void {
  if (!isRecording) return
  startWriting(field)
  takeForTyped(field)
}

/** Reports what the user does in this document, once it is told that its tab is recorded. */
export function standByToRecord(): void {
  corvellaPage.on('skills:recording', setRecording)
  corvellaPage.answer('finishWriting', () => finishWriting())
  neighbours.noteChoice = noteChoice
}
