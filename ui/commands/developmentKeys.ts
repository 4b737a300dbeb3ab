import { startRecord } from '../util/ipc.ts'

const isDevelopmentMode = 'development-mode' in startRecord.args

export const isForDevelopment = isDevelopmentMode || 'debug-browser' in startRecord.args

/** The keys for work on the browser itself, by the message that they send; empty where they are not offered. */
export const developmentKeys = {
  reloadBrowser: isDevelopmentMode ? 'option+mod+r' : '',
  inspectBrowser: isForDevelopment ? 'shift+option+mod+i' : '',
}
