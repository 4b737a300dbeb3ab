import { setLanguage } from '../../localization/index.ts'
import { startRecord } from './ipc.ts'

setLanguage(startRecord.language, startRecord.translations)
