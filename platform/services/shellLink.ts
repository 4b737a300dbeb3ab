/** A Windows shortcut, in Microsoft's published format "Shell Link Binary File". */
export interface ShellLink {
  /** The full path of the program that it starts. */
  target: string
  args: string
  /** The folder in which the program starts. */
  cwd: string
  description: string
  /** The full path of an icon file. */
  icon: string
  /** Windows puts windows of the same id together in its task bar. */
  appUserModelId: string
}

const HEADER_SIZE = 0x4c
const CLASS_ID = guid('00021401-0000-0000-c000-000000000046')
const FLAGS = {
  hasTargetIdList: 0x1,
  hasLinkInfo: 0x2,
  hasDescription: 0x4,
  hasRelativePath: 0x8,
  hasFolder: 0x10,
  hasArguments: 0x20,
  hasIcon: 0x40,
  isUnicode: 0x80,
  hasExpandableTarget: 0x200,
}
const WRITTEN_FLAGS =
  FLAGS.hasLinkInfo |
  FLAGS.hasDescription |
  FLAGS.hasFolder |
  FLAGS.hasArguments |
  FLAGS.hasIcon |
  FLAGS.isUnicode |
  FLAGS.hasExpandableTarget
const SHOW_NORMAL = 1

const EXPANDABLE_TARGET = 0xa0000001
const PROPERTY_STORE = 0xa0000009
const STORE_VERSION = 0x53505331
const APP_USER_MODEL = guid('9f4c2855-9f79-4b39-a8d0-e1d42de1d5f3')
const APP_USER_MODEL_ID = 5
const UNICODE_TEXT = 0x1f

/** The first three groups stand with their last byte first. */
function guid(text: string): Buffer {
  const [first = '', second = '', third = '', ...rest] = text.split('-')
  const reversed = [first, second, third].map(group => Buffer.from(group, 'hex').reverse())
  return Buffer.concat([...reversed, Buffer.from(rest.join(''), 'hex')])
}

function numbers(...values: number[]): Buffer {
  const bytes = Buffer.alloc(values.length * 4)
  for (const [index, value] of values.entries()) bytes.writeUInt32LE(value, index * 4)
  return bytes
}

const utf16 = (text: string) => Buffer.from(text, 'utf16le')
const ended = (text: string) => utf16(`${text}\0`)
/** Old programs read only this form, in which other alphabets have no letters. */
const plain = (text: string) => Buffer.from(`${text.replace(/[^\x20-\x7e]/g, '?')}\0`, 'latin1')

/** Puts a part's length, its own four bytes included, before it. */
const measured = (...parts: Buffer[]): Buffer => {
  const content = Buffer.concat(parts)
  return Buffer.concat([numbers(content.length + 4), content])
}

function header(flags: number): Buffer {
  const bytes = Buffer.alloc(HEADER_SIZE)
  bytes.writeUInt32LE(HEADER_SIZE, 0)
  CLASS_ID.copy(bytes, 4)
  bytes.writeUInt32LE(flags, 20)
  bytes.writeUInt32LE(SHOW_NORMAL, 60)
  return bytes
}

/** Where the target lies: a path on a disk without a name. */
function linkInfo(target: string): Buffer {
  const headerSize = 0x24
  const hasLocalPath = 1
  const fixedDisk = 3
  const volume = measured(numbers(fixedDisk, 0, 0x10), Buffer.alloc(1))
  const parts = [volume, plain(target), plain(''), ended(target), ended('')]
  const offsets = parts.map((_, index) =>
    parts.slice(0, index).reduce((sum, part) => sum + part.length, headerSize),
  )
  const [volumeAt = 0, pathAt = 0, suffixAt = 0, unicodePathAt = 0, unicodeSuffixAt = 0] = offsets
  return measured(
    numbers(headerSize, hasLocalPath, volumeAt, pathAt, 0, suffixAt, unicodePathAt, unicodeSuffixAt),
    ...parts,
  )
}

function counted(text: string): Buffer {
  const length = Buffer.alloc(2)
  length.writeUInt16LE(text.length)
  return Buffer.concat([length, utf16(text)])
}

/** The target once more, in fields of a fixed size: Windows finds it by this without knowing its disk. */
function expandableTarget(target: string): Buffer {
  const fields = Buffer.alloc(260 + 520)
  plain(target).copy(fields, 0, 0, 259)
  utf16(target).copy(fields, 260, 0, 518)
  return measured(numbers(EXPANDABLE_TARGET), fields)
}

function propertyStore(appUserModelId: string): Buffer {
  const text = ended(appUserModelId)
  const padding = Buffer.alloc(-text.length & 3)
  const value = Buffer.concat([numbers(UNICODE_TEXT, text.length / 2), text, padding])
  const property = measured(numbers(APP_USER_MODEL_ID), Buffer.alloc(1), value)
  const storage = measured(numbers(STORE_VERSION), APP_USER_MODEL, property, numbers(0))
  return measured(numbers(PROPERTY_STORE), storage, numbers(0))
}

export function writeShellLink({ target, args, cwd, description, icon, appUserModelId }: ShellLink): Buffer {
  return Buffer.concat([
    header(WRITTEN_FLAGS),
    linkInfo(target),
    ...[description, cwd, args, icon].map(counted),
    expandableTarget(target),
    propertyStore(appUserModelId),
    numbers(0),
  ])
}

/** The arguments that a shortcut gives its program. Fails for a file that is no shortcut. */
export function readArguments(file: Buffer): string {
  if (file.readUInt32LE(0) !== HEADER_SIZE || !file.subarray(4, 20).equals(CLASS_ID))
    throw new Error('Not a shortcut')
  const flags = file.readUInt32LE(20)
  let at = HEADER_SIZE
  if (flags & FLAGS.hasTargetIdList) at += 2 + file.readUInt16LE(at)
  if (flags & FLAGS.hasLinkInfo) at += file.readUInt32LE(at)

  const isUnicode = (flags & FLAGS.isUnicode) !== 0
  const next = (flag: number): string => {
    if (!(flags & flag)) return ''
    const start = at + 2
    at = start + file.readUInt16LE(at) * (isUnicode ? 2 : 1)
    return file.toString(isUnicode ? 'utf16le' : 'latin1', start, at)
  }
  for (const flag of [FLAGS.hasDescription, FLAGS.hasRelativePath, FLAGS.hasFolder]) next(flag)
  return next(FLAGS.hasArguments)
}
