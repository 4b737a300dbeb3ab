import { bridgeInternalPages } from './internalPages.ts'
import { reportMovement } from './page/pageBase.ts'
import { reportText } from './places/pageText.ts'
import { standByToRecord } from './skills/recorder.ts'
import { watchInput } from './sleepingTabs/unsavedInput.ts'
import { standByToPick } from './watchers/picker.ts'

bridgeInternalPages()
reportMovement()
reportText()
watchInput()
standByToRecord()
standByToPick()
