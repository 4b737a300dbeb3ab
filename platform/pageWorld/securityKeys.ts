import { isHidden, onceHidden, onceShown } from './visibility.ts'
import { wrapMethod } from './wrap.ts'

/** What a site hears too when the user cancels. */
const refusal = () =>
  new DOMException('The operation either timed out or was not allowed.', 'NotAllowedError')

/** The engine's dialog for security keys covers the window, whichever tab is shown there: it comes and goes with its page. */
export function askForKeysWhenShown(): void {
  for (const name of ['get', 'create']) {
    wrapMethod<CredentialsContainer, Promise<Credential | null>>(
      globalThis.CredentialsContainer?.prototype,
      name,
      async (ask, _self, args) => {
        const options = args[0] as CredentialRequestOptions | undefined
        // Those in the list of a field's suggestions need no dialog.
        if (!options?.publicKey || options.mediation === 'conditional') return ask()
        if (isHidden()) await new Promise<void>(onceShown)
        const leaving = new AbortController()
        onceHidden(() => leaving.abort(refusal()))
        const signals = [leaving.signal, ...(options.signal ? [options.signal] : [])]
        args[0] = { ...options, signal: AbortSignal.any(signals) }
        return ask()
      },
    )
  }
}
