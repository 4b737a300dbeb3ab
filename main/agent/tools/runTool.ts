import { neighbours } from '../../neighbours.ts'
import { messageOf } from '../../util/errors.ts'
import { forModel } from '../prompt.ts'
import type { Actor } from '../sessions.ts'
import { getConsoleLogs, listTabs, searchHistory, switchTab } from './browserTools.ts'
import type { ToolOutput } from './catalogue.ts'
import { type ExtensionHost, extensionErrors, listExtensions, reloadExtension } from './extensionTools.ts'
import { navigate, newTab } from './navigation.ts'
import { PageCall } from './pageCall.ts'
import {
  click,
  goBack,
  pressKey,
  readPage,
  screenshot,
  scroll,
  selectOption,
  typeText,
  wait,
} from './pageTools.ts'
import { fillSavedLogin, runJavaScript } from './passwordTools.ts'
import { PLUGIN_TOOLS } from './registry.ts'
import { selectedContents, selectedOrThrow } from './selectedTab.ts'
import { toolContext } from './toolContext.ts'

/** Each names the input that its schema promises. */
type Runner<Subject> = (subject: Subject, input: never) => Promise<ToolOutput>

const inPage =
  (run: Runner<PageCall>, pageOf = selectedContents): Runner<Actor> =>
  (actor, input) =>
    PageCall.run(pageOf(actor), call => run(call, input), {
      reader: actor.session ? 'task' : `app ${actor.app}`,
    })

const withExtensions =
  (run: Runner<ExtensionHost>): Runner<Actor> =>
  (_actor, input) => {
    if (!neighbours.extensionHost) throw new Error('Extensions are not available in this build.')
    return run(neighbours.extensionHost, input)
  }

const runners = new Map<string, Runner<Actor>>([
  ['read_page', inPage(readPage)],
  ['screenshot', inPage(screenshot)],
  ['click', inPage(click)],
  ['type_text', inPage(typeText)],
  ['select_option', inPage(selectOption)],
  ['press_key', inPage(pressKey)],
  ['scroll', inPage(scroll)],
  ['navigate', navigate],
  ['fill_saved_login', inPage(fillSavedLogin)],
  ['go_back', inPage(goBack, selectedOrThrow)],
  ['wait', inPage(wait, selectedOrThrow)],
  ['list_tabs', listTabs],
  ['switch_tab', switchTab],
  ['new_tab', newTab],
  ['get_console_logs', getConsoleLogs],
  ['run_javascript', inPage(runJavaScript)],
  ['search_history', searchHistory],
  ['ext_list', withExtensions(listExtensions)],
  ['ext_reload', withExtensions(reloadExtension)],
  ['ext_errors', withExtensions(extensionErrors)],
])

async function outputOf(actor: Actor, name: string, input: unknown): Promise<ToolOutput> {
  const registered = PLUGIN_TOOLS.get(name)
  if (registered) return registered.run(input as never, toolContext(actor, registered))
  const run = runners.get(name)
  if (!run) throw new Error(`Unknown tool ${name}`)
  return run(actor, input as never)
}

/** Carries out a call that has passed `checkInput`. Fails with the sentence for the model. */
export async function runTool(actor: Actor, name: string, input: unknown): Promise<ToolOutput> {
  try {
    const output = await outputOf(actor, name, input)
    if (typeof output === 'string') return forModel(output)
    return output.map(block => (block.type === 'text' ? { ...block, text: forModel(block.text) } : block))
  } catch (error) {
    throw new Error(forModel(messageOf(error)), { cause: error })
  }
}
