import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { UserscriptInfo } from '../../messages/userscripts.ts'
import { swallow } from '../../platform/debug.ts'

export interface Userscript extends UserscriptInfo {
  content: string
}

const ENDING = '.js'

/** The keys of a script's header block with their values; nothing for a script without one. */
function parseTampermonkeyFeatures(text: string, language: string): Userscript['options'] | undefined {
  const lines = text.split('\n')
  const start = lines.findIndex(line => line.trim() === '// ==UserScript==')
  if (start < 0) return undefined

  const options = new Map<string, string[]>()
  for (const line of lines.slice(start + 1)) {
    if (line.trim() === '// ==/UserScript==') break
    if (!line.startsWith('//')) continue
    const entry = line.slice(2).trim()
    const [word = ''] = entry.split(/\s/, 1)
    const name = word.replace('@', '')
    const key = name.startsWith(`name:${language.slice(0, 2)}`) ? 'name:local' : name
    options.set(key, [...(options.get(key) ?? []), entry.slice(word.length).trim() || entry])
  }
  return options.size > 0 ? Object.fromEntries(options) : undefined
}

/** A script without a header runs on the site after which its file is named. */
export function toUserscript(file: string, content: string, language: string): Userscript | undefined {
  const site = file.slice(0, -ENDING.length).replace(/^www\./, '')
  if (!site || !content) return undefined
  const options = parseTampermonkeyFeatures(content, language) ?? {
    match: [site === 'global' ? '*' : `*://${site}`],
  }
  return { file, name: options['name:local']?.[0] ?? options.name?.[0] ?? file, options, content }
}

/** The scripts directly in a folder; fails when that can't be listed. */
export async function readScripts(folder: string, language: string): Promise<Userscript[]> {
  const files = (await readdir(folder)).filter(file => file.endsWith(ENDING)).sort()
  const scripts = files.map(async file => {
    const content = await readFile(join(folder, file), 'utf8').catch(swallow)
    return toUserscript(file, content ?? '', language) ?? []
  })
  return (await Promise.all(scripts)).flat()
}
