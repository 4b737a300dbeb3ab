import type { TypingFault } from './agent.ts'
import { fromContent, fromWindow, type Outcome } from './define.ts'

export const TARGET_FIELDS = [
  'tag',
  'css',
  'id',
  'name',
  'type',
  'role',
  'aria',
  'ph',
  'title',
  'text',
  'label',
  /** Where a link leads on its site. */
  'href',
  /** The same without its numbers, for a link that is the name of what is asked for at each run. */
  'page',
  /** What its row or part of the page says, and how many levels up that is. Without such an element: the titles above it. */
  'row',
  'up',
  /** What its row says, and not each other one, also where `row` leaves that out. No skill keeps it. */
  'own',
  /** In which cell and line each of those stands. No skill keeps them, but the place of the one that is asked at each run. */
  'places',
  'place',
  /** The titles above its row that name a day or a month. No skill keeps them, but the one that is asked at each run. */
  'headings',
  'heading',
  /** "yes" where other rows begin with the same name, or else "mail" where they say the same address. */
  'shared',
  /**
   * The name that another such thing has, too. A skill keeps it only if that is asked at each run, as a trace of what was
   * clicked.
   */
  'twin',
  /** The titles above its row, or all that is written above a day, one a line. */
  'group',
  /** "yes" where the page has no other control like it: its titles tell only what the page is about. */
  'alone',
  /** Where the link leads that holds the row's name, if no other row has it. */
  'thing',
  /** Where a row has several such elements: this one's place in it. "first": only its number or date told the first row. */
  'spot',
  /** The classes of what only the pointer marks as something to click. */
  'looks',
  /**
   * Of the suggestions for a text that is asked each time, the one that was chosen is known by this beginning of a word. With a
   * space at its end it is a whole name, and the sign behind that: "Bob Stone · ".
   */
  'chosenFor',
] as const

/** Stands among the lines of a row, or behind a title, for whatever else is said there. */
export const ANYTHING = '…'

/** Stands in a title for the number of what the task itself has made, which has another one each time. */
export const NEW_NUMBER = '{number}'

/** What is known of an element, to find it again after its page has changed. No field is empty. */
export type StepTarget = { tag: string } & Partial<Record<(typeof TARGET_FIELDS)[number], string>>

/** What stands beside a thing in its list. */
export interface Peers {
  /** Where that is; empty for a control that is in none. */
  list: string
  names: string[]
  /** Whether that thing alone was drawn in another way, as what a search has marked. */
  isMarked: boolean
  /** Whether the page has no other control like it. */
  isOnly: boolean
  /** Whether the page says that it has found nothing. */
  isFruitless: boolean
}

/** Where the texts about a thing have said a value that is asked at each run, if anywhere. */
export interface SaidPlace {
  /** The value's. */
  name: string
  kind: number
  /** Traces of what stands right beside it, for each time that it is said in that kind. */
  beside: string[]
  /** A trace of how it stands there among words, numbers and addresses. */
  shape: string
}

/** What a page says as something is done there. No skill keeps it. */
export interface PageTexts {
  /** All of it, before a text is typed. */
  said?: string
  /** What its fields hold that is meant to be kept nowhere. */
  secrets?: string[]
}

/** Has either the recorded text, or the name of a value that is asked at every run. */
export interface TypeStep {
  t: 'type'
  el: StepTarget
  value?: string
  param?: string
  /** The text comes before or after what the field holds by then. */
  adds?: 'before' | 'after'
  /** The page's text of which the user has changed only a part; once the skill is saved, only a trace of that. */
  over?: string
  /** By their tags, the lists, headings and the like in the text, which only the agent can make again. */
  formats?: string[]
  /** A message can name what is asked for at every run, as in "Hi Anna". By its name, a trace of what that was. */
  mentions?: Record<string, string>
  /** The click that came next left the focus there, as in a list of suggestions. */
  keepsFocus?: true
  /** Whether its form has a field for a password. Older skills don't say. */
  besidePassword?: boolean
  /** A one-time code or the like: always asked, and shown to nobody. */
  sensitive?: true
}

export type SkillStep = (
  | { t: 'navigate'; url: string }
  /**
   * A box or a switch is `on` or off after it. With `inComponent` the user has done something there that only the agent can
   * do again, as within a web component or by a shortcut of the page's. Many a page takes no notice of the second of two quick
   * `clicks`.
   */
  | { t: 'click'; el: StepTarget; on?: boolean; inComponent?: true; clicks?: number }
  | TypeStep
  | { t: 'select'; el: StepTarget; value: string }
  /** A message is for whom the titles above its text name. The `button` that Enter has pressed is kept if it signs in. */
  | { t: 'key'; key: 'Enter'; under?: string; button?: string }
  /** Fills the site's saved login; the step knows neither name nor password. */
  | { t: 'login' }
) & {
  /** It is done to what the task itself has made: today that is another one. */
  isOwn?: true
  /** What could be answered in each dialog that lay over the page after it when it was recorded. */
  leaves?: string[]
  /** The title of the page with which the task ended when it was recorded; once it is saved, only a trace of that. */
  endsAs?: string
  /** Likewise, what the page told after it by itself, in alerts and toasts. */
  says?: string[]
  /** The last text of the task had gone from its field by then. A site that refuses a form mostly leaves it there. */
  takesText?: true
  /** A form like that of a login was still there then, as settings can have one. */
  keepsLogin?: true
  /** What the page asked then by native dialogs, and got a no, before the user went on. Older skills don't say what. */
  declines?: true | string[]
  /** The fields that were filled before it, in groups that were filled at once. Sent empty, something would be lost. */
  filled?: StepTarget[][]
  /** The step before has only answered a banner about cookies, which may come no more. */
  pastBanner?: true
  /** What was asked for may have found that thing. By its name, a trace of what that was. */
  foundBy?: Record<string, string>
  /** Those of them that lead to another thing, with another title above it. */
  lookups?: string[]
  /** It opens a row that a search has brought: with another value, that is another one. */
  isHit?: true
  /** What stood in one list with that thing; once the skill is saved, traces of that. */
  peers?: Peers
  /** The kinds of texts that tell whom or what that thing is about, the surest first. No skill keeps them. */
  about?: string[][]
  /** Where those said what was asked for. Empty where nothing ties the step to a search: only the agent knows that thing. */
  saidAt?: SaidPlace[]
  /** Which kind of them had come since the last text was typed: with nobody found, it stays as it was. */
  news?: number
}

export interface Skill {
  id: string
  name: string
  steps: SkillStep[]
  /** Watchers and connected apps may run it. */
  unattended: boolean
  createdAt: number
  lastRun?: number
  lastResult?: string
}

/** What windows and connected apps see of a skill. */
export interface SkillSummary {
  id: string
  name: string
  /** Their labels. */
  steps: string[]
  /** The names of the values that each run asks for. */
  params: string[]
  sensitive: string[]
  /** Those that go into a field of several lines. */
  multiline: string[]
  unattended: boolean
  lastRun: number | null
  lastResult: string | null
  startUrl?: string
}

export interface ReviewEntry {
  /** The step's place in the recording, from 0. */
  index: number
  step: SkillStep
  label: string
  canAsk: boolean
  sensitive: boolean
  /** A name for the value, should it be asked at every run. */
  suggest: string
}

export interface SkillForm {
  id?: string
  name: string
  steps: ReviewEntry[]
  /** The names to ask for, by the entries' indexes. */
  ask: Record<number, string>
  unattended: boolean
}

/** By their names. */
export type SkillValues = Record<string, string>

export const skillMessages = {
  'skills:list': fromWindow<void, SkillSummary[]>(),
  'skills:startRecording': fromWindow<void, Outcome>(),
  /** An address that the user has opened from the browser's bars. */
  'skills:typedUrl': fromWindow<string>(),
  /** Null when the window was not recording. */
  'skills:stopRecording': fromWindow<void, ReviewEntry[] | null>(),
  'skills:cancelRecording': fromWindow<void, true>(),
  'skills:isRecording': fromWindow<void, { recording: false } | { recording: true; count: number }>(),
  'skills:save': fromWindow<SkillForm, Outcome>(),
  'skills:update': fromWindow<{ id: string; name?: string; unattended?: boolean }, boolean>(),
  'skills:delete': fromWindow<string, boolean>(),
  /** Answered at the replay's end; `finished` when every step ran. */
  'skills:run': fromWindow<{ id: string; params: SkillValues }, Outcome<{ finished: boolean }>>(),
  /** What the user has done in a recorded page. */
  'skills:step': fromContent<SkillStep & PageTexts>(),
}

export interface SkillNotices {
  'skills:event': { kind: 'recorded'; count: number; label: string } | { kind: 'changed' }
}

export interface SkillPageNotices {
  'skills:recording': boolean
}

export interface TargetPlace {
  /** Its centre. */
  x: number
  y: number
  /** By something that would take the click. */
  isCovered: boolean
  /** Of a box or a switch. */
  isOn?: boolean | undefined
  /** Whether its form has a field for a password. */
  besidePassword: boolean
}

export interface PageDialog {
  text: string
  /** What its buttons say, without numbers. Its text can be a secret. */
  answers: string
  /** Whether the user can choose what comes next, or it should have gone with the last click. */
  isQuestion: boolean
  /** It still tells of work, and may go by itself. */
  isBusy: boolean
}

/** The replay's script in a page. Text and choice go to the element that was located last. */
export interface SkillPageScript {
  /** Scrolls the element to the middle. */
  locate(target: StepTarget): TargetPlace | null
  /** The middle of what is seen around an element that shows only under the mouse, as in a menu. */
  locateHidden(target: StepTarget): { x: number; y: number } | null
  /** What stands in one list with the element; null where something else has taken its place. */
  peers(target: StepTarget): Peers | null
  /** What tells whom or what the element is about, the surest first; at last, if wanted, all that the page says. */
  about(isWhole: boolean): string[][]
  /** Whether the element is a link to that address. */
  leadsTo(address: string): boolean
  /** What the element holds; null for what this replay has typed there. */
  heldText(): string | null
  /** What a field holds; nothing where it is gone. */
  textIn(target: StepTarget): string
  /** Whether it holds just this text or number. */
  holds(text: string): boolean
  /** Whether it stands under titles with the same names as these. */
  isUnder(titles: string): boolean
  /** Whether it holds links, bold words and the like, which a text typed over them would lose. */
  isFormatted(): boolean
  /** A secret is kept from the agent like a password, should that take over. */
  type(text: string, isSecret: boolean, adds?: TypeStep['adds']): TypingFault | null
  /** Whether the element is there, if only to be seen. */
  has(target: StepTarget): boolean
  /** Whether it is the name beside a password that the replay has filled in. */
  namesLogin(): boolean
  /** As the next step does, which is at this element, if at any. Many a page checks or saves a field only then. */
  leaveField(next?: StepTarget): void
  /** Whether the text has brought a list that would go with the focus. */
  hasSuggestions(): boolean
  /** False when there is no such option. */
  choose(option: string): boolean
  /** One field of each recorded group that is empty as a whole, unless the replay was given an empty text for it. */
  emptyFields(filled: readonly (readonly StepTarget[])[]): StepTarget[]
  /** Whether the page says something else than at the last call. */
  hasChanged(): boolean
  /** What the page tells beside the dialog with the element, or else with the focus: in other dialogs, and in alerts. */
  toldBeside(target: StepTarget | undefined): string[]
  /** Those that lie over the page since the last click, and the one in which that was. `earlier` were on the page before. */
  readDialogs(earlier: readonly string[]): PageDialog[]
  /**
   * What the page has told since the last click without a dialog. `earlier` was told on the page before. With `mayRepeat` a
   * refusal counts also if it had stood there: a server that refuses twice says the same twice.
   */
  readAlerts(earlier: readonly string[], mayRepeat: boolean): string[]
  /** What the page tells now without a dialog. */
  shownAlerts(): string[]
  /** What it tells in its midst, and not as an alert. */
  shownNotices(): string[]
  /** The dialogs that lie over the page. */
  leftDialogs(): Pick<PageDialog, 'text' | 'answers'>[]
  /** Whether there are fields for a saved login. */
  hasLoginForm(): boolean
  /** Whether the user can see such fields, and not those for signing up or for another password. */
  showsSignIn(): boolean
  /** Whether the page is there to sign in, if only with a name or at another site. */
  asksForLogin(): boolean
  /**
   * The first field that has kept its form from being sent by the last click, or is marked as wrong since then. Some forms
   * come with marks on all that is still `toFill`.
   */
  refusingField(toFill: readonly StepTarget[]): StepTarget | null
  /** With what error the server has answered, if the page has come since that time. */
  errorSince(time: number): number | null
}

/** Its name in the agent's world. */
export const SKILL_PAGE_SCRIPT = 'corvellaSkills'
