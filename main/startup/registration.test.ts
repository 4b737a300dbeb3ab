import assert from 'node:assert/strict'
import { test } from 'node:test'
import { registrationFile, removalFile } from './registration.ts'

/** The values of each key, as the file writes them. */
function read(file: string): Record<string, string[]> {
  const [head, ...sections] = file.trimEnd().split('\r\n\r\n')
  assert.equal(head, 'Windows Registry Editor Version 5.00')
  return Object.fromEntries(
    sections.map(section => {
      const [key = '', ...values] = section.split('\r\n')
      return [key.replace('HKEY_CURRENT_USER\\Software\\', ''), values]
    }),
  )
}

test('Windows learns how to start the browser, also from a folder with a space in its name', () => {
  const keys = read(registrationFile(['C:\\Program Files\\node.exe', 'C:\\Corvella\\main.js']))
  const start = String.raw`\"C:\\Program Files\\node.exe\" \"C:\\Corvella\\main.js\"`
  assert.deepEqual(keys['[Classes\\Corvella\\shell\\open\\command]'], [`@="${start} \\"%1\\""`])
  assert.deepEqual(keys['[Clients\\StartMenuInternet\\Corvella\\shell\\open\\command]'], [`@="${start}"`])
  assert.deepEqual(keys['[RegisteredApplications]'], [
    String.raw`"Corvella"="Software\\Clients\\StartMenuInternet\\Corvella\\Capabilities"`,
  ])
  // Without a description Windows does not list the program.
  const capabilities = keys['[Clients\\StartMenuInternet\\Corvella\\Capabilities]']
  assert.ok(capabilities?.some(value => value.startsWith('"ApplicationDescription"=')))
  assert.deepEqual(keys['[Clients\\StartMenuInternet\\Corvella\\InstallInfo]'], [
    '"IconsVisible"=dword:00000001',
  ])
})

test('nothing that was registered stays behind, and nothing of other browsers goes', () => {
  const removal = read(removalFile())
  for (const key of Object.keys(read(registrationFile(['corvella.exe'])))) {
    const isWhollyOurs = Object.keys(removal).some(
      removed => removed.startsWith('[-') && key.startsWith(removed.replace('[-', '[').replace(']', '')),
    )
    assert.deepEqual(removal[key], isWhollyOurs ? undefined : ['"Corvella"=-'], key)
  }
})
