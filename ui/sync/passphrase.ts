import { make } from '../elements/make.ts'

const TEXTS = {
  weak: 'Weak: use 12 or more characters, or a few unrelated words.',
  fair: 'Fair: longer is stronger. Four or more random words work well.',
  strong: 'Strong',
}
type Strength = keyof typeof TEXTS

const KINDS = [/[a-z]/, /[A-Z]/, /\d/, /[^a-zA-Z\d\s]/, /\s/]

export function strengthOf(passphrase: string): Strength | undefined {
  if (!passphrase) return undefined
  const { length } = [...passphrase]
  const kinds = KINDS.filter(kind => kind.test(passphrase)).length
  if (length < 12 || kinds < 2) return 'weak'
  return length >= 16 || passphrase.trim().split(/\s+/).length >= 4 ? 'strong' : 'fair'
}

/** Follows what is typed into the field. */
export function strengthMeter(input: HTMLInputElement): HTMLElement {
  const bar = make('span', 'sync-strength-bar')
  bar.ariaHidden = 'true'
  const text = make('span')
  text.role = 'status'
  const meter = make('div', 'sync-strength', bar, text)
  const update = () => {
    const strength = strengthOf(input.value)
    meter.dataset.level = strength ?? ''
    text.textContent = strength ? TEXTS[strength] : ''
  }
  input.addEventListener('input', update)
  update()
  return meter
}
