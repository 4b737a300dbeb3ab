import { execFile } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { findChromium } from '../../platform/engine/executable.ts'

const root = (name: string, ...children: object[]) => ({ type: 'folder', name, children })

/** Lets Chromium itself make a profile: with a bookmark in a folder, and visited pages. */
export async function makeChromiumProfile(
  userData: string,
  bookmark: { name: string; url: string },
  visited: readonly string[],
): Promise<void> {
  const link = { type: 'url', date_added: '13390000000000000', ...bookmark }
  const roots = {
    bookmark_bar: root('Bar'),
    other: root('Other', root('To read', link)),
    synced: root('Mobile'),
  }
  mkdirSync(join(userData, 'Default'), { recursive: true })
  writeFileSync(join(userData, 'Default/Bookmarks'), JSON.stringify({ roots, version: 1 }))
  const args = [
    '--headless=new',
    '--no-sandbox',
    '--no-first-run',
    '--dump-dom',
    `--user-data-dir=${userData}`,
  ]
  for (const address of visited) {
    await promisify(execFile)(findChromium()!, [...args, address], { timeout: 30_000 })
  }
}
