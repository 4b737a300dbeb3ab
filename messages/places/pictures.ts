import { fromWindow } from '../define.ts'

export const pictureMessages = {
  /** Answers a picture of a web site as a data address; nothing when there is none to be had. */
  getPicture: fromWindow<string, string | undefined>(),
}
