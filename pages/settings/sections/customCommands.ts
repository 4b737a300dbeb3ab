import { withScheme } from '../../../ext/addresses.ts'
import { l } from '../../../localization/index.ts'
import { settings } from '../../shared/settings.ts'
import { change, follow } from '../change.ts'
import { type CustomCommand, readCommands, withCommand, withoutPhrase } from '../commandList.ts'
import { textField } from '../controls.ts'
import { showRestartRequiredBanner } from '../restartBanner.ts'
import type { Section } from '../section.ts'

const list = document.createElement('div')
list.className = 'commands'

export function customCommands(): Section {
  follow('customBangs', stored => {
    // A command that is being typed stays.
    if (!list.contains(document.activeElement)) list.replaceChildren(...readCommands(stored).map(createBang))
  })
  return {
    id: 'custom-commands',
    heading: l('settingsCustomBangs'),
    icon: 'carbon:terminal',
    rows: [list, addButton()],
  }
}

function addButton(): HTMLElement {
  const button = document.createElement('button')
  button.type = 'button'
  button.className = 'button'
  button.textContent = l('settingsCustomBangsAdd')
  button.addEventListener('click', () => {
    const item = createBang({ phrase: '', snippet: '', redirect: '' })
    list.append(item)
    scrollBy(0, item.offsetHeight)
    item.querySelector('input')!.focus({ preventScroll: true })
  })
  return button
}

function createBang(command: CustomCommand): HTMLElement {
  let savedPhrase = command.phrase
  const item = document.createElement('div')
  item.className = 'command'

  const phrase = commandField(l('settingsCustomBangsPhrase'), command.phrase)
  const snippet = commandField(l('settingsCustomBangsSnippet'), command.snippet)
  const redirect = commandField(l('settingsCustomBangsRedirect'), command.redirect)
  item.addEventListener('change', () => {
    phrase.value = phrase.value.replace(/^!/, '')
    redirect.value = withScheme(redirect.value)
    const edited = { phrase: phrase.value, snippet: snippet.value, redirect: redirect.value }
    changeCommands(stored => withCommand(stored, edited, savedPhrase))
    savedPhrase = edited.phrase
  })

  const remove = document.createElement('button')
  remove.type = 'button'
  remove.className = 'icon-button'
  remove.title = 'Delete'
  const cross = document.createElement('i')
  cross.className = 'i carbon:close'
  cross.ariaHidden = 'true'
  remove.append(cross)
  remove.addEventListener('click', () => {
    item.remove()
    changeCommands(stored => withoutPhrase(stored, savedPhrase))
  })

  item.append(phrase, snippet, redirect, remove)
  return item
}

function commandField(caption: string, value: string): HTMLInputElement {
  const field = textField(caption)
  field.ariaLabel = caption
  field.value = value
  return field
}

function changeCommands(edit: (commands: CustomCommand[]) => CustomCommand[]): void {
  settings.get('customBangs', stored => change('customBangs', edit(readCommands(stored))))
  showRestartRequiredBanner()
}
