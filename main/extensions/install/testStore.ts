import { STORE_HOSTS } from '../../../messages/extensions.ts'
import { platform } from '../../../platform/index.ts'
import { inTest } from './store.ts'

/** The end-to-end tests see the pages of the store under their real addresses, which have special rights. */
platform.requests.use(
  'testServices',
  ({ url }) =>
    STORE_HOSTS.some(host => host === new URL(url).host)
      ? { action: 'address', url: inTest(url) }
      : undefined,
  STORE_HOSTS.map(host => `https://${host}/*`),
)
