/** A part of the Settings page, with an entry in its contents. */
export interface Section {
  /** Names the section's element. */
  id: string
  heading: string
  icon: `carbon:${string}`
  rows: HTMLElement[]
}
