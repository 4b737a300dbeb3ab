import { extensionItems } from '../extensions/pageMenuItems.ts'
import {
  clipboardItems,
  developerItems,
  imageItems,
  linkItems,
  navigationItems,
  searchItems,
} from '../page/pageMenuItems.ts'
import type { PageMenuSection } from '../page/pageMenuSection.ts'
import { passwordItems } from '../passwords/pageMenuItems.ts'
import { spellingItems } from '../spelling/pageMenuItems.ts'
import { inboxItems } from '../tools/pageMenuItems.ts'
import { userscriptItems } from '../userscripts/pageMenuItems.ts'

/** In the order of the menu. A feature adds its section here, from a `pageMenuItems.ts` in its own folder. */
export const pageMenuSections: PageMenuSection[] = [
  spellingItems,
  linkItems,
  imageItems,
  searchItems,
  clipboardItems,
  passwordItems,
  navigationItems,
  inboxItems,
  developerItems,
  userscriptItems,
  extensionItems,
]
