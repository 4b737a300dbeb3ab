import { fill, l } from '../../localization/index.ts'
import { startLanguage } from '../shared/language.ts'
import { followTheme } from '../shared/theme.ts'

followTheme()
startLanguage()

const backup = new URLSearchParams(location.search).get('backupLoc')
const line = document.getElementById('backup-location')!
if (backup) line.textContent = fill(l('sessionRestoreErrorBackupInfo'), { '%l': backup })
else line.hidden = true
