import type { ContextMenuFacts } from '../../messages/tabs/pageEvents.ts'
import type { EditCommand } from '../../messages/tabs/pages.ts'
import { writeClipboard } from '../../platform/services/clipboard.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import type { AppPage } from './appPage.ts'
import { openInBrowser } from './openInBrowser.ts'
import { webUrl } from './values.ts'

interface Item {
  label: string
  enabled?: boolean
  run(): unknown
}

/** The menu for what was right-clicked in an app's page. */
export async function openPageMenu(
  window: NativeWindow,
  appPage: AppPage,
  { x, y, linkURL, selectionText, editFlags }: ContextMenuFacts,
  place: { x: number; y: number },
): Promise<void> {
  const { page } = appPage
  const editing = (label: string, command: EditCommand, enabled = true): Item => ({
    label,
    enabled,
    run: () => page.edit(command),
  })
  const { canGoBack } = await appPage.state()
  const sections: Item[][] = [
    webUrl(linkURL)
      ? [
          { label: 'Open link in Corvella', run: () => openInBrowser(linkURL) },
          { label: 'Copy link address', run: () => writeClipboard(window, { text: linkURL }) },
        ]
      : [],
    editFlags.canPaste
      ? [
          editing('Cut', 'cut', editFlags.canCut),
          editing('Copy', 'copy', editFlags.canCopy),
          editing('Paste', 'paste'),
          editing('Select All', 'selectAll'),
        ]
      : selectionText
        ? [editing('Copy', 'copy')]
        : [],
    [
      { label: 'Back', enabled: canGoBack, run: () => appPage.goBack() },
      { label: 'Reload', run: () => appPage.reload() },
      { label: 'Open in Corvella', run: () => openInBrowser(appPage.address) },
    ],
    [{ label: 'Inspect', run: () => page.inspectElement(x, y) }],
  ]
  const chosen = await window.ask('appshell:menu', {
    sections: sections.map(section => section.map(({ label, enabled = true }) => ({ label, enabled }))),
    ...place,
  })
  await sections.flat()[chosen]?.run()
}
