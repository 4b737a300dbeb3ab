const NOT_TEXT = new Set([
  'button',
  'checkbox',
  'color',
  'file',
  'image',
  'radio',
  'range',
  'reset',
  'submit',
])

export type TextField = HTMLInputElement | HTMLTextAreaElement

export const isTextField = (element: Element): element is TextField =>
  element instanceof HTMLTextAreaElement ||
  (element instanceof HTMLInputElement && !NOT_TEXT.has(element.type))

export const takesText = (element: Element): boolean =>
  isTextField(element)
    ? !element.readOnly && !element.disabled
    : element instanceof HTMLElement && element.isContentEditable
