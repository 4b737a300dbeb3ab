import { bridgeInternalPages } from './internalPages.ts'
import { reportMovement } from './pageBase.ts'
import { reportText } from './pageText.ts'
import { watchInput } from './unsavedInput.ts'

bridgeInternalPages()
reportMovement()
reportText()
watchInput()
