import { PRESETS, type PresetName, SIDES } from '../../messages/devtools.ts'
import { make } from '../elements/make.ts'
import { smallButton } from '../elements/smallButton.ts'
import { webviews } from '../webviews/webviews.ts'
import { keybindings } from '../windows/keybindings.ts'
import { live } from './controls.ts'
import { percent } from './deviceFrame.ts'
import { responsive } from './responsive.ts'

const HINT = 'The page gets the device size, pixel ratio and touch input; the user agent is not changed.'

const sideField = (value: number) =>
  Object.assign(make('input', 'field'), { type: 'number', ...SIDES, required: true, valueAsNumber: value })

export function responsiveView() {
  const presets = Object.entries(PRESETS).map(
    ([name, { label, width, height, deviceScaleFactor, mobile }]) => {
      const title = `${label}, ${width} x ${height} at ${deviceScaleFactor}x${mobile ? ', touch' : ''}`
      const choose = () => responsive.set(webviews.selectedId, name as PresetName)
      return { name, button: smallButton(`${label} ${width}×${height}`, choose, { title }) }
    },
  )
  const [width, height] = [sideField(375), sideField(667)]
  const refusal = live(make('p', 'corv-dev-error'))
  const status = make('p')
  const apply = make('button', 'button small', 'Apply custom size')
  const form = make(
    'form',
    'corv-dev-row',
    make('label', '', 'Width', width),
    make('label', '', 'Height', height),
    apply,
  )
  // The engine's own bubble would come in place of the sentence.
  form.noValidate = true
  form.addEventListener('submit', async event => {
    event.preventDefault()
    const { ok, text = '' } = await responsive.set(
      webviews.selectedId,
      'custom',
      width.valueAsNumber,
      height.valueAsNumber,
    )
    refusal.textContent = ok ? '' : text
  })

  function render(): void {
    const state = responsive.stateOf(webviews.selectedId)
    for (const { name, button } of presets) button.ariaPressed = String(name === state?.preset)
    if (!state) {
      status.textContent = 'Responsive preview is off for this tab.'
      return
    }
    const touch = state.mobile ? ` (touch, ${state.deviceScaleFactor}x)` : ''
    status.textContent = `Previewing ${state.width} × ${state.height}${touch} at ${percent(state.scale)}% of real size.`
    if (state.preset !== 'custom') return
    width.valueAsNumber = state.width
    height.valueAsNumber = state.height
  }
  responsive.onChange(render)

  const keys = keybindings.label('toggleResponsive')
  const buttons = make(
    'div',
    'corv-dev-row',
    ...presets.map(({ button }) => button),
    smallButton('Rotate', responsive.rotate, { title: 'Swap width and height' }),
    smallButton('Off', () => responsive.off(webviews.selectedId), { title: 'Back to the window size' }),
  )
  const hint = make('p', 'corv-dev-muted', HINT + (keys && ` Shortcut: ${keys}.`))
  return { content: [make('div', 'corv-dev-sheet', buttons, form, refusal, status, hint)], render }
}
