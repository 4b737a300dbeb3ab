import type { BotStatus } from '../../messages/pageBot.ts'
import type { Draft, EditedGroup } from './draft.ts'

export type TabId = 'overview' | 'knowledge' | 'groups' | 'claude' | 'try'

/** What the screen shows. */
export interface Selection {
  tab: TabId
  /** The ids of the knowledge base and the group in the editors. */
  kb: string
  group?: string
}

/** What the tabs of the bot's screen share. */
export interface Editor {
  /** As it was last loaded. */
  status: BotStatus
  draft: Draft
  readonly selected: Selection
  /** There are edits that are not saved. What is typed into any field sets it by itself. */
  isDirty: boolean
  /** The line at the foot of the screen. */
  say(text: string, isError?: boolean): void
  /** Shows on a button that its work is under way. */
  busy<Result>(
    button: HTMLButtonElement | undefined,
    label: string,
    work: () => Promise<Result>,
  ): Promise<Result>
  /** False when the setup was refused; then the foot says why. */
  save(button?: HTMLButtonElement): Promise<boolean>
  /** Reads everything anew. Edits that are not saved stay. */
  load(): Promise<void>
  showTab(tab: TabId): void
  /** Leaves the screen for a page. */
  openHelp(address: string): void
}

/** One tab's content. Its fields stay the same elements while it is shown, and with them what is being typed. */
export interface Panel {
  element: HTMLElement
  render(): void
  /** The setup was loaded anew. */
  onLoad?(): void
}

/** The group editor, as its parts see it. */
export interface GroupEditor {
  editor: Editor
  currentGroup(): EditedGroup | undefined
  change(edit: (group: EditedGroup) => void): void
}
