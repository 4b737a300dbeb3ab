import type { ProfileEntry } from '../../messages/profiles.ts'

/** One content of the profile dialog. */
export interface View {
  title: string
  sub?: string
  body: Node[]
  footer: HTMLElement[]
  /** Where Escape leads; without it the dialog closes. */
  back?(): void
  /** Whether it may be drawn anew now, as the profiles have changed. A form never is: it holds what was typed. */
  followsChanges?(): boolean
}

/** What a view may ask of the dialog. */
export interface Views {
  showAdd(): void
  showEdit(profile: ProfileEntry): void
  showManage(): void
  /** Draws the view anew, if it follows changes. */
  redraw(): void
  /** Gives the focus to the control with this key. */
  focus(key: string): void
  close(): void
}
