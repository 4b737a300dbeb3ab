import type { Json } from '../../messages/define.ts'

/** What the menus offer of features that have modules of their own. */
export type Command =
  | 'addTask'
  | 'app-install'
  | 'apps'
  | 'browser-import'
  | 'checkForUpdates'
  | 'claude-code-setup'
  | 'clear-browsing-data'
  | 'dev-audit'
  | 'dev-panel'
  | 'dev-servers'
  | 'downloads'
  | 'empty-cache-reload'
  | 'hard-reload'
  | 'inbox'
  | 'openExtensions'
  | 'openProfileMenu'
  | 'pin-tab'
  | 'qr-share'
  | 'responsive'
  | 'screenshot'
  | 'send-page-to-claude'
  | 'showPageBot'
  | 'showPasswords'
  | 'site-info'
  | 'site-settings'
  | 'sleep-other-tabs'
  | 'split-close'
  | 'split-resume'
  | 'split-swap'
  | 'split-toggle'
  | 'tab-search'
  | 'task-manager'
  | 'tools-panel'
  | 'unpin-tab'
  | 'view-source'

type Args = Readonly<Record<string, Json>>

const handlers = new Map<Command, (args: Args) => void>()

/** Carries commands to the modules that own them. */
export const commandBus = {
  handle(command: Command, run: (args: Args) => void): void {
    handlers.set(command, run)
  },

  send(command: Command, args: Args = {}): void {
    handlers.get(command)?.(args)
  },
}
