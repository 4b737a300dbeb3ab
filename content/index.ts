import { bridgeInternalPages } from './internalPages.ts'
import { reportMovement } from './page/pageBase.ts'
import { reportText } from './places/pageText.ts'
import { watchInput } from './sleepingTabs/unsavedInput.ts'

bridgeInternalPages()
reportMovement()
reportText()
watchInput()
