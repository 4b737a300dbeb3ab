import { toast } from '../elements/toast.ts'
import { webviews } from '../webviews/webviews.ts'

/** Downloads an address with the cookies of a tab, whose page stays. */
export function saveAddress(tabId: string, url: string, { staysOnHost = false } = {}): void {
  webviews
    .callAsync(tabId, 'downloadURL', url, staysOnHost)
    .catch(error => toast(`The file could not be downloaded. ${error.message}`, true))
}
