import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { shell } from './shell.ts'

const folder = mkdtempSync(join(tmpdir(), 'corvella-shell-'))
const seen = join(folder, 'seen')

const program = (name: string, text: string) =>
  writeFileSync(join(folder, name), `#!/bin/sh\n${text}\n`, { mode: 0o755 })
program('xdg-open', `printf '%s|' "$@" > ${seen}; test "$1" != lost:it`)
program('dbus-send', `printf '%s|' "$@" > ${seen}`)
program('xdg-mime', `test "$3" = x-scheme-handler/mailto && echo mail.desktop`)
mkdirSync(join(folder, 'applications'))
writeFileSync(join(folder, 'applications/mail.desktop'), '[Desktop Entry]\nName=Mail Reader\nName[de]=Post\n')

Object.assign(process.env, { PATH: `${folder}:${process.env.PATH}`, XDG_DATA_HOME: folder })
after(() => rmSync(folder, { recursive: true }))

const linux = { skip: process.platform !== 'linux' }

test('other programs get an address or path as one argument that means nothing else', linux, async () => {
  await shell.openAddress('mailto:a@b.test?subject=$(touch x)`;&')
  assert.equal(readFileSync(seen, 'utf8'), 'mailto:a@b.test?subject=$(touch%20x)`;&|')

  await shell.openPath('--help')
  assert.equal(readFileSync(seen, 'utf8'), `${join(process.cwd(), '--help')}|`)

  await shell.showInFolder('/a, b/ü.txt')
  assert.match(readFileSync(seen, 'utf8'), /\|array:string:file:\/\/\/a%2C%20b\/%C3%BC\.txt\|string:\|$/)
})

test('a failure to open is told', linux, async () => {
  await assert.rejects(shell.openAddress('lost:it'), /No program could open lost:it/)
  await assert.rejects(shell.openAddress('no address'))
})

test('the application of a scheme is called by its name', linux, async () => {
  assert.equal(await shell.applicationFor('mailto'), 'Mail Reader')
  assert.equal(await shell.applicationFor('unheard-of'), undefined)
})
