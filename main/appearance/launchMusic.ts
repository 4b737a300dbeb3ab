import { addToStartRecord } from '../windows/windowStart.ts'

/** Only the first page of the run plays: neither a later window, nor the same one when it loads again. */
export function initialize(): void {
  let isDue = process.env.CORVELLA_NO_LAUNCH_MUSIC !== '1'
  addToStartRecord(() => {
    const mayPlayMusic = isDue
    isDue = false
    return { mayPlayMusic }
  })
}
