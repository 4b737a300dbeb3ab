import { l } from '../../localization/index.ts'
import { startLanguage } from '../shared/language.ts'
import { followTheme } from '../shared/theme.ts'

/** Stands in a tab that needs a page before it has an address: a private tab, or one half of a split view. */
followTheme()
startLanguage()
document.title = l('newTabLabel')
