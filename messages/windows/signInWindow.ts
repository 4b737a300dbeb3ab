import { fromSignInWindow } from '../define.ts'

/** The bar above the service's page, in pixels. */
export const SIGN_IN_BAR_HEIGHT = 40

export interface SignInWindowStart {
  readonly title: string
  /** Without it the desktop draws the title bar. */
  readonly hasBar: boolean
  readonly isDark: boolean
}

export const signInWindowMessages = {
  closeSignInWindow: fromSignInWindow(),
}
