import { searchbarPlugins } from '../searchbar/searchbarPlugins.ts'
import { startRecord } from '../util/ipc.ts'

const NAME = 'developmentModeNotification'

/** Tells a window of the development mode from the user's own browser. */
export const developmentModeNotification = {
  initialize(): void {
    searchbarPlugins.register(NAME, {
      trigger: () => 'development-mode' in startRecord.args,
      showResults: () => () =>
        searchbarPlugins.addResult(NAME, {
          title: 'Development Mode Enabled',
          icon: 'carbon:warning-alt',
        }),
    })
  },
}
