import type { PageRequest } from '../../../platform/requests.ts'

const IS_FORM = /^(?:application\/x-www-form-urlencoded|multipart\/form-data)/i

/** A file among the fields goes by its name. */
async function readForm(type: string, body: NonNullable<PageRequest['body']>): Promise<object> {
  const bytes = Buffer.concat(body.map(piece => Buffer.from(piece.bytes ?? '', 'base64')))
  const form = await new Response(bytes, { headers: { 'Content-Type': type } }).formData()
  const valuesOf = (name: string) =>
    form.getAll(name).map(value => (typeof value === 'string' ? value : value.name))
  return Object.fromEntries([...new Set(form.keys())].map(name => [name, valuesOf(name)]))
}

/** What a request carries, as the extension API tells it: the fields of a form, and else the bytes, here as base64. */
export async function readBody({ body, headers }: PageRequest): Promise<object | undefined> {
  if (!body) return undefined
  const type = Object.entries(headers).find(([name]) => /^content-type$/i.test(name))?.[1] ?? ''
  const formData = IS_FORM.test(type) && (await readForm(type, body).catch(() => undefined))
  return formData
    ? { formData }
    : { raw: body.map(({ bytes }) => (bytes === undefined ? { file: '' } : { bytes })) }
}
