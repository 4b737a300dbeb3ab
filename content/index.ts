import { bridgeInternalPages } from './internalPages.ts'
import { reportMovement } from './pageBase.ts'

bridgeInternalPages()
reportMovement()
