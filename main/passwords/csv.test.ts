import assert from 'node:assert/strict'
import { test } from 'node:test'
import { readCredentials, writeCredentials } from './csv.ts'

const ada = { domain: 'example.com', username: 'ada', password: '007' }

test("other browsers' exports give their logins for web sites", () => {
  const files = {
    Chrome:
      'name,url,username,password,note\nx,https://www.example.com/a,ada,007,\ny,android://h@com.app/,bo,1,\n',
    Firefox:
      '"url","username","password","httpRealm"\r\n"https://example.com","ada","007",\r\n"chrome://FirefoxAccounts","a","b","c"',
    'odd headers': `\ufeff URL ;'Username'; Password\n\nexample.com;ada;007`,
    'rows without a password':
      'url\tusername\tpassword\nexample.com\tada\t007\nexample.com\tbo\t\nexample.com',
  }
  for (const [name, text] of Object.entries(files)) assert.deepEqual(readCredentials(text), [ada], name)
  for (const text of ['', 'login_uri,login_password\nexample.com,007'])
    assert.deepEqual(readCredentials(text), [])
})

test('a file is refused whole when a quote is never closed or its letters are lost', () => {
  const read = (rows: string) => () => readCredentials(`url,username,password\n${rows}`)
  assert.throws(read('a.example,a,"one\nb.example,b,two'), /never closed/)
  assert.throws(read(Buffer.from('a.example,a,Gr\xfcn', 'latin1').toString()), /not saved as UTF-8/)
})

test('an export comes back unchanged', () => {
  const passwords = [
    '007',
    'a,b',
    '"',
    'two\nlines',
    'two\r\nlines',
    ' padded ',
    '=1+1',
    'a;b;c;d|e\tf',
    'true',
  ]
  const all = passwords.map(password => ({ ...ada, username: password, password }))
  for (const credentials of [all, ...all.map(one => [one]), [{ ...ada, username: '' }]]) {
    assert.deepEqual(readCredentials(writeCredentials(credentials)), credentials)
  }
})
