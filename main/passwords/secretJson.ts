/** `JSON.parse` for a text with passwords in it: its own error quotes the text, and errors get logged. */
export function parseSecretJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    throw new Error('The text is not JSON.')
  }
}
