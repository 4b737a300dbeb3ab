import { toast } from '../elements/toast.ts'
import { webviews } from '../webviews/webviews.ts'

/** Downloads an address with the cookies of a tab, whose page stays. */
export function saveAddress(tabId: string, url: string): void {
  webviews
    .callAsync(tabId, 'downloadURL', url)
    .catch(error => toast(`The file could not be downloaded. ${error.message}`, true))
}
