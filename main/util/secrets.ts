import { openSecrets, type Secrets } from '../../platform/services/secrets.ts'
import { userDataPath } from './program.ts'

let opened: Secrets | undefined

/** The profile's one store of secrets: two could each make a key of their own at the first use. */
export function secrets(): Secrets {
  opened ??= openSecrets(userDataPath)
  return opened
}
