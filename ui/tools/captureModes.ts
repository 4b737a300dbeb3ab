import { button } from '../elements/dialog.ts'
import type { IconName } from '../elements/icon.ts'
import { row } from './parts.ts'

export type CaptureMode = 'visible' | 'full' | 'region'

const MODES: [CaptureMode, string, IconName][] = [
  ['visible', 'Visible area', 'carbon:screen'],
  ['full', 'Full page', 'carbon:document'],
  ['region', 'Select area', 'carbon:crop'],
]

export const isCaptureMode = (value: unknown): value is CaptureMode => MODES.some(([mode]) => mode === value)

export const captureButtons = (start: (mode: CaptureMode) => void): HTMLElement =>
  row(...MODES.map(([mode, caption, name]) => button(caption, () => start(mode), name)))
