import { readFile } from 'node:fs/promises'

const hostsFile = process.platform === 'win32' ? 'C:/Windows/System32/drivers/etc/hosts' : '/etc/hosts'

/** Lists that block advertisements grow to megabytes; the user's own names stand at the top. */
const maxLength = 128 * 1024

const notHosts = new Set(['255.255.255.255', 'broadcasthost'])

/** The names and numbers of a hosts file, in lower case and in its order. */
export function parseHosts(text: string): string[] {
  const lines = text.slice(0, maxLength).split('\n')
  if (text.length > maxLength) lines.pop()

  const words = lines.flatMap(line => line.replace(/#.*/, '').toLowerCase().split(/\s+/))
  return [...new Set(words)].filter(word => word !== '' && !notHosts.has(word))
}

/** The host names that this computer knows by itself; none when its hosts file cannot be read. */
export async function readKnownHosts(): Promise<string[]> {
  try {
    return parseHosts(await readFile(hostsFile, 'utf8'))
  } catch (error) {
    console.warn('error retrieving hosts file', error)
    return []
  }
}
