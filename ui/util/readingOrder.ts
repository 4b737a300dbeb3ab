import { isRightToLeft } from '../../localization/index.ts'

const MIRRORED: Partial<Record<string, string>> = { ArrowLeft: 'ArrowRight', ArrowRight: 'ArrowLeft' }

/** The key for a row that follows the direction of writing: "ArrowRight" always means the next item. */
export const inReadingOrder = (key: string): string => (isRightToLeft() && MIRRORED[key]) || key
