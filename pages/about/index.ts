import { type AboutVersions, VERSIONS } from '../../messages/about.ts'
import { followTheme } from '../shared/theme.ts'

const labels: AboutVersions = {
  app: 'Corvella',
  chrome: 'Chromium',
  node: 'Node.js',
  v8: 'V8',
  os: 'Operating system',
}

const versions: AboutVersions = await (await fetch(VERSIONS)).json()
const rows = Object.entries(labels).map(([name, label]) => ({
  label,
  value: versions[name as keyof AboutVersions],
}))

function cell(tag: 'th' | 'td', text: string): HTMLElement {
  const element = document.createElement(tag)
  element.textContent = text
  return element
}

async function copyDetails(): Promise<void> {
  const text = rows.map(({ label, value }) => `${label}: ${value}`).join('\n')
  const status = document.getElementById('copy-status')!
  try {
    await navigator.clipboard.writeText(text)
    status.textContent = 'Copied'
  } catch {
    status.textContent = 'Could not copy'
  }
}

for (const { label, value } of rows) {
  const row = document.createElement('tr')
  row.append(cell('th', label), cell('td', value))
  document.getElementById('versions')!.append(row)
}
document.getElementById('copy-button')!.addEventListener('click', copyDetails)

followTheme()
