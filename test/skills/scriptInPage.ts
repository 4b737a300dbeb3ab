import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build } from 'esbuild'
import { removeFolder } from '../../main/util/removeFolder.ts'
import { startChromium } from '../support/plainChromium.ts'

type Evaluate = Awaited<ReturnType<typeof startChromium>>['evaluate']

/** Runs a script of the browser's in an empty page of plain Chromium, which takes a moment only. */
export async function withScript(
  contents: string,
  work: (evaluate: Evaluate) => Promise<void>,
): Promise<void> {
  const profile = mkdtempSync(join(tmpdir(), 'corvella-script-'))
  const { outputFiles } = await build({
    stdin: { contents, resolveDir: process.cwd() },
    bundle: true,
    write: false,
    format: 'iife',
  })
  const chromium = await startChromium(profile, 'about:blank')
  try {
    await chromium.evaluate(outputFiles[0]!.text)
    await work(chromium.evaluate)
  } finally {
    await chromium.close()
    removeFolder(profile)
  }
}
