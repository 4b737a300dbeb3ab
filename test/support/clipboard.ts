import { execFileSync } from 'node:child_process'

/** What another program finds on the display's clipboard in one form, such as "image/png". */
export const pasted = (form: string): Buffer =>
  execFileSync('xclip', ['-selection', 'clipboard', '-t', form, '-o'], {
    timeout: 30_000,
    maxBuffer: 2 ** 26,
  })
