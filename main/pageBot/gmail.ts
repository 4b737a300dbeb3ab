import { readFile } from 'node:fs/promises'
import { isBotId } from '../../ext/pageBot/names.ts'
import type { GmailOutcome, GmailState } from '../../messages/pageBot.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { refuse } from '../util/answers.ts'
import { asRecord, asText, parseJSON } from '../util/json.ts'
import { showOpenDialog } from '../windows/dialogs.ts'
import { readGmailAnswer } from './answers.ts'
import { inBotDir, listFolder, readJson, writeWhole } from './folder.ts'
import { askBot } from './run.ts'
import { hideToken } from './tokens.ts'

const CLIENT_FILE = 'credentials.json'

export async function gmailState(): Promise<GmailState> {
  const names = await listFolder(inBotDir('gmail'))
  const accounts = await Promise.all(
    names.map(async name => {
      const account = await readJson(inBotDir('gmail', name, 'account.json')).catch(() => undefined)
      return [name, asText(asRecord(account).email)] as const
    }),
  )
  return hideToken({
    credentials: names.includes(CLIENT_FILE),
    accounts: Object.fromEntries(accounts.filter(([, email]) => email)),
  })
}

/** Keeps the user's own Google client, with which the bot signs in. */
export async function gmailFile(parent: NativeWindow): Promise<GmailOutcome> {
  const [file] = await showOpenDialog({
    parent,
    title: 'Choose the OAuth client file you downloaded from Google Cloud',
    filters: [{ name: 'Google OAuth client (JSON)', extensions: ['json'] }],
  })
  if (!file) return { ok: true, state: await gmailState() }
  const client = asRecord(parseJSON(await readFile(file, 'utf8')))
  const { installed, web } = client
  if (!asRecord(installed).client_id && !asRecord(web).client_id) {
    return refuse(
      'That is not a Google OAuth client file. Download it from Google Cloud: Clients, your Desktop app client, Download JSON.',
    )
  }
  if (!installed) {
    return refuse('This client is a "Web application". Create an OAuth client of type "Desktop app" instead.')
  }
  // It holds a secret that the bot has to read as it is.
  await writeWhole(inBotDir('gmail', CLIENT_FILE), JSON.stringify(client), 0o600)
  return { ok: true, state: await gmailState() }
}

/** The bot leads the user through Google's sign-in, and waits for their consent. */
export async function gmailConnect(group: string): Promise<GmailOutcome<{ email: string }>> {
  if (!isBotId(group)) return refuse('Save the group first.')
  const { answer, error } = await askBot(['--gmail-auth', '--account', group], readGmailAnswer, 320_000, 300)
  const state = await gmailState()
  if (answer?.ok) return { ok: true, email: answer.email, state }
  return { ...refuse(answer?.error || error || 'No answer from the bot.'), state }
}

export async function gmailDisconnect(group: string): Promise<GmailOutcome> {
  if (!isBotId(group)) return refuse('Save the group first.')
  const { answer, error } = await askBot(['--gmail-disconnect', '--account', group], readGmailAnswer, 30_000)
  const state = await gmailState()
  if (!state.accounts[group]) return { ok: true, state }
  return { ...refuse(answer?.error || error || 'The account is still connected.'), state }
}
