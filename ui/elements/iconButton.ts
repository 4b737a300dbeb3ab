import { type IconName, icon } from './icon.ts'
import { plainButton } from './make.ts'

/** `label` is its tooltip, and its name for a screen reader. */
export const iconButton = (name: IconName, label: string, onClick: () => void): HTMLButtonElement =>
  Object.assign(plainButton('icon-button', onClick, icon(name)), { title: label, ariaLabel: label })
