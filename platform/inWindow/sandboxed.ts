import type { FromSandboxed } from '../inPage/wire.ts'
import type { ConsoleEvent, ControlledFrame } from './controlledFrame.ts'

const secrets = new WeakMap<ControlledFrame, string>()

/** Only from the first such document on is the console listened to: it brings every line that a page logs. */
export async function watchSandboxed(
  element: ControlledFrame,
  script: string,
  onMessage: (message: FromSandboxed) => void,
): Promise<void> {
  const secret = secrets.get(element) ?? crypto.randomUUID()
  if (!secrets.has(element)) {
    secrets.set(element, secret)
    element.addEventListener('consolemessage', event => {
      const { message } = event as ConsoleEvent
      if (message.startsWith(secret)) onMessage(JSON.parse(message.slice(secret.length)))
    })
  }
  const code = `{ const secret = '${secret}'; ${script} }`
  await element.executeScript({ code, allFrames: true, matchAboutBlank: true, runAt: 'document_start' })
}
