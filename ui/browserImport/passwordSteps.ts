import { BUILT_IN } from '../../ext/settings/passwords.ts'
import { l } from '../../localization/index.ts'
import type { ImportSources, PasswordsFile } from '../../messages/browserImport.ts'
import { button } from '../elements/dialog.ts'
import { icon } from '../elements/icon.ts'
import { make } from '../elements/make.ts'
import { toast } from '../elements/toast.ts'
import { chosenManager } from '../passwords/choices.ts'
import { tabs } from '../tabState/tabState.ts'
import { browserUI } from '../tabs/browserUI.ts'
import { ipc } from '../util/ipc.ts'
import { plural } from '../util/plural.ts'
import { platformType } from '../util/windowState.ts'
import type { HouseOverlay } from '../windows/houseOverlay.ts'
import { keybindings } from '../windows/keybindings.ts'

const isWindows = platformType === 'windows'
const systemPassword = isWindows ? 'your Windows password' : "your computer's password"
const inMenu = 'Click the "..." menu next to Saved passwords, then Export passwords'
const download = 'Under "Export passwords", click Download file'
const confirmAndSave = `Confirm with ${systemPassword} and save the file`

/** How the saved passwords are exported, by browser. */
const CSV_STEPS: Partial<Record<string, readonly string[]>> = {
  chrome: [
    'In Chrome, open chrome://password-manager/settings',
    `${download} and confirm with ${systemPassword}`,
    'Save the file (Chrome Passwords.csv)',
  ],
  edge: [
    'In Edge, open edge://wallet/passwords (older Edge: edge://settings/passwords)',
    inMenu,
    confirmAndSave,
  ],
  brave: ['In Brave, open brave://password-manager/settings', download, confirmAndSave],
  opera: ['In Opera, open opera://settings/passwords', inMenu, confirmAndSave],
  operagx: ['In Opera GX, open opera://settings/passwords', inMenu, confirmAndSave],
  vivaldi: [
    'In Vivaldi, open Settings > Privacy and Security > Passwords',
    'Click Export (or the "..." menu, then Export passwords)',
    confirmAndSave,
  ],
  firefox: [
    'In Firefox, open about:logins',
    'Click the "..." menu at the top right, then Export passwords (Export logins)',
    `Confirm, enter ${systemPassword} if asked, and save the file (logins.csv)`,
  ],
}

const OTHER_STEPS = [
  "Open the other browser's saved passwords page",
  'Look for "Export passwords" (usually in a "..." menu)',
  'Save the CSV file',
]

const VAULT_STEPS = [
  'Open Lockhaven and unlock your vault',
  'Click Settings (the gear), then Import & export > Import CSV',
  'Choose the same file and click Import',
]

interface PasswordStepsOptions {
  overlay: HouseOverlay
  /** The browser that the passwords come from; none for a bookmarks file. */
  browser: { id: string; name: string } | undefined
  lockhavenUrl: ImportSources['lockhavenUrl']
  onBack(): void
}

/** The file that the user chose since the dialog opened, and what was said about its deletion. */
let chosen: (PasswordsFile & { deleted?: string }) | undefined

/** Called when the dialog closes. */
export function forgetPasswordsFile(): void {
  if (chosen && !chosen.deleted) ipc.send('import:csvForget')
  chosen = undefined
}

const numbered = (lines: readonly string[]) => make('ol', '', ...lines.map(line => make('li', '', line)))

/** A line in which the outcome of a step appears. */
function statusLine() {
  const line = make('p', 'import-outcome')
  line.role = 'status'
  return {
    line,
    say(text: string, isError = false): void {
      line.classList.toggle('error', isError)
      line.replaceChildren(
        icon(isError ? 'carbon:warning-alt' : 'carbon:checkmark-outline'),
        make('span', '', text),
      )
    },
  }
}

/** Leads the user from another browser's passwords to the vault, and to the end of the file that they travel in. */
export function createPasswordSteps(options: PasswordStepsOptions): HTMLElement {
  const { overlay, browser, lockhavenUrl, onBack } = options
  const name = browser?.name ?? 'the other browser'
  const picked = statusLine()
  const deleted = statusLine()

  const back = button('Back', onBack, 'carbon:arrow-left')
  back.classList.add('quiet')
  const pickButton = button('Choose CSV file...', pick, 'carbon:document-import')
  pickButton.dataset.autofocus = ''
  const deleteButton = button('Delete the CSV file', askToDelete, 'carbon:trash-can')
  const deleteRow = make('div', 'import-row', deleteButton)

  function openVault(): void {
    if (!lockhavenUrl) return
    overlay.close()
    browserUI.addTab(tabs.add({ url: lockhavenUrl }), { enterEditMode: false })
  }

  const rest = make(
    'section',
    '',
    make('h3', '', '3. Import it into Lockhaven'),
    make(
      'p',
      'import-note',
      `Corvella cannot add these passwords to Lockhaven for you: its Lockhaven connection only reads your logins to fill them in, and never writes to your vault. Lockhaven's own import reads ${name}'s CSV directly and encrypts each entry on your device.`,
    ),
    numbered(VAULT_STEPS),
    lockhavenUrl
      ? button('Open Lockhaven', openVault, 'carbon:launch')
      : make(
          'p',
          'import-note',
          'No Lockhaven address is set. Start Corvella with LOCKHAVEN_URL to open your vault from here.',
        ),
    make('p', 'import-note', 'Use another password manager? Import the same CSV file there.'),
    ...(chosenManager() === BUILT_IN
      ? [
          make(
            'p',
            'import-note',
            `For Corvella's own passwords, open Saved Passwords${keybindings.hint('showPasswords')} and choose "${l('importCredentials')}".`,
          ),
        ]
      : []),
    make('h3', '', '4. Delete the CSV file'),
    make(
      'p',
      'import-note warning',
      'The CSV file holds your passwords in plain text. Delete it as soon as Lockhaven has imported it.',
    ),
    deleteRow,
    deleted.line,
  )

  function showPicked(): void {
    rest.hidden = !chosen?.format
    if (!chosen) return
    const { fileName, rows, format } = chosen
    if (format) picked.say(`${fileName}: ${plural(rows, 'saved password')} (${format} format).`)
    else {
      const advice =
        'does not look like a password export (no password column). Choose the file the browser exported.'
      picked.say(`${fileName} ${advice}`, true)
    }
    deleteButton.disabled = chosen.deleted !== undefined
    if (chosen.deleted) deleted.say(chosen.deleted)
    else deleted.line.replaceChildren()
  }

  /** Keeps the dialog open while the main process works; nothing is shown when it was closed all the same. */
  async function whileBusy<Answer>(
    ask: () => Promise<Answer>,
    show: (answer: Answer) => void,
    fail: (message: string) => void,
  ): Promise<void> {
    if (overlay.busy) return
    overlay.busy = true
    const act = await ask().then(
      answer => () => show(answer),
      (error: Error) => () => fail(error.message),
    )
    if (!view.isConnected) return
    overlay.busy = false
    act()
  }

  function pick(): void {
    whileBusy(
      () => ipc.invoke('import:csvPick'),
      file => {
        if (file) chosen = file
        showPicked()
      },
      message => picked.say(message || 'Could not read that file.', true),
    )
  }

  function askToDelete(): void {
    const cancel = button('Cancel', stopAsking)
    const confirm = button('Delete', deleteFile)
    confirm.classList.add('primary')
    const where = isWindows ? 'Recycle Bin' : 'trash'
    const question = `Delete ${chosen?.fileName} permanently (not to the ${where})?`
    deleteRow.replaceChildren(make('p', 'import-question', question), cancel, confirm)
    confirm.focus()
    overlay.confirming = stopAsking
  }

  function stopAsking(): void {
    overlay.confirming = undefined
    deleteRow.replaceChildren(deleteButton)
    deleteButton.focus()
  }

  function deleteFile(): void {
    overlay.confirming = undefined
    whileBusy(
      () => ipc.invoke('import:csvDelete'),
      ({ fileName, alreadyGone }) => {
        const text = `${fileName} was ${alreadyGone ? 'already gone' : 'deleted'}.`
        if (chosen) chosen.deleted = text
        stopAsking()
        showPicked()
        pickButton.focus()
        toast(text)
      },
      message => {
        stopAsking()
        deleted.say(message || 'Could not delete the file.', true)
      },
    )
  }

  const view = make(
    'div',
    'import-passwords',
    back,
    make('h3', '', `1. Export your passwords from ${name}`),
    numbered(CSV_STEPS[browser?.id ?? ''] ?? OTHER_STEPS),
    make('h3', '', '2. Choose the file'),
    pickButton,
    picked.line,
    rest,
  )
  showPicked()
  return view
}
