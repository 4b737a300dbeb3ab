import type { Section } from './section.ts'
import { additionalFeatures } from './sections/additionalFeatures.ts'
import { appearance } from './sections/appearance.ts'
import { browserImport } from './sections/browserImport.ts'
import { claudeCode } from './sections/claudeCode.ts'
import { contentBlocking } from './sections/contentBlocking.ts'
import { customCommands } from './sections/customCommands.ts'
import { extensions } from './sections/extensions.ts'
import { keyboardShortcuts } from './sections/keyboardShortcuts.ts'
import { pageBot } from './sections/pageBot.ts'
import { passwords } from './sections/passwords.ts'
import { proxy } from './sections/proxy.ts'
import { searchEngine } from './sections/searchEngine.ts'
import { siteData } from './sections/siteData.ts'
import { sleepingTabs } from './sections/sleepingTabs.ts'
import { testTools } from './sections/testTools.ts'

/** In the order of the page. A feature adds its section here, or its row to the section it belongs to. */
export const sections: (() => Section)[] = [
  contentBlocking,
  siteData,
  appearance,
  additionalFeatures,
  searchEngine,
  passwords,
  sleepingTabs,
  testTools,
  browserImport,
  extensions,
  claudeCode,
  pageBot,
  proxy,
  keyboardShortcuts,
  customCommands,
]
