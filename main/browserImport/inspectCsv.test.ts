import assert from 'node:assert/strict'
import { test } from 'node:test'
import { inspectCsv } from './inspectCsv.ts'

test('a file of passwords is told by its columns, and its logins are counted', () => {
  const chromium = 'Chrome / Edge / Brave / Opera / Vivaldi'
  const cases: [text: string, format: string | null, rows: number][] = [
    ['name,url,username,password,note\r\na,https://a.example/,me,secret,\r\n', chromium, 1],
    ['\ufeff"name","url" , "UserName","password"\na,b,c,"two\n""lines"""\n\n , \t,\nlast,b,c,d', chromium, 2],
    ['url,username,password,httpRealm,formActionOrigin,guid\n', 'Firefox', 0],
    ['login_uri,login_password\na,b\ra,b', 'Other (has a password column)', 2],
    ['title,"a, password"\na,b', null, 1],
    ['', null, 0],
  ]
  for (const [text, format, rows] of cases) assert.deepEqual(inspectCsv(text), { format, rows }, text)
})
