import { keepAppLinks } from './apps/links.ts'
import { offerStoreButton } from './extensions/storeButton.ts'
import { bridgeInternalPages } from './internalPages.ts'
import { reportMovement } from './page/pageBase.ts'
import { passwordFill } from './passwords/passwordFill.ts'
import { reportText } from './places/pageText.ts'
import { detectArticles } from './readerView/readerDetector.ts'
import { relayClose } from './siteUnbreak/closeTab.ts'
import { standByToRecord } from './skills/recorder.ts'
import { watchInput } from './sleepingTabs/unsavedInput.ts'
import { announceWriting } from './spelling/writing.ts'
import { awaitTranslation } from './translation/session.ts'
import { standByToPick } from './watchers/picker.ts'

bridgeInternalPages()
reportMovement()
reportText()
detectArticles()
relayClose()
awaitTranslation()
watchInput()
standByToRecord()
standByToPick()
announceWriting()
passwordFill()
keepAppLinks()
offerStoreButton()
