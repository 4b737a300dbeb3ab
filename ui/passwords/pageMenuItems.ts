import { BUILT_IN } from '../../ext/settings/passwords.ts'
import { l } from '../../localization/index.ts'
import type { PageMenuSection } from '../page/pageMenuSection.ts'
import { webviews } from '../webviews/webviews.ts'
import { chosenManager } from './choices.ts'

/** Only the built-in manager can save what it generates. */
export const passwordItems: PageMenuSection = ({ tab, frameId, formControlType }) =>
  formControlType === 'input-password' && chosenManager() === BUILT_IN
    ? [
        {
          label: l('generatePassword'),
          click: () => webviews.call(tab.id, 'sendToFrame', frameId, 'generate-password'),
        },
      ]
    : []
