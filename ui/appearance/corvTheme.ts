import { STYLES, type Style, styleOf } from '../../ext/appearance/styles.ts'
import { tabs, tasks } from '../tabState/tabState.ts'
import { colorBorder } from '../util/border.ts'
import { settings } from '../util/settings/settings.ts'
import { tabRecord } from '../webviews/webviews.ts'
import { markStyle } from './styleClasses.ts'

const FOLDER = 'ext/corvella/'
const LOGO = `${FOLDER}emblem.png`
const NEON_LOGO = `${FOLDER}theme/emblem-neon.png`

const { classList, style: bodyStyle } = document.body
const logo = document.getElementById('ntp-logo') as HTMLImageElement

function updateLogo(isNeon: boolean): void {
  logo.onerror = isNeon ? () => updateLogo(false) : null
  logo.src = isNeon ? NEON_LOGO : LOGO
}

function applyStyle({ id, ntp }: Style): void {
  markStyle(id)
  const [light, dark] = ntp?.map(file => `url("${FOLDER}${file}")`) ?? ['none', 'none']
  bodyStyle.setProperty('--wallpaper-light', light!)
  bodyStyle.setProperty('--wallpaper-dark', dark!)
  updateLogo(id === 'neon')
  colorBorder()
}

function updateFrameFlags(): void {
  const tab = tabRecord(tabs.getSelected())
  if (!tab || classList.contains('corv-private-tab') === Boolean(tab.private)) return
  classList.toggle('corv-private-tab')
  colorBorder()
}

/** Turns the chosen style into the classes of the body on which all style sheets key. */
export const corvTheme = {
  STYLES,

  initialize(): void {
    settings.listen('corvStyle', stored => applyStyle(styleOf(stored)))
    settings.listen('siteTheme', stored => {
      classList.toggle('corv-site-theme', stored === true)
      colorBorder()
    })
    tasks.on('tab-selected', updateFrameFlags)
    updateFrameFlags()
  },

  setStyle: (id: string): void => settings.set('corvStyle', styleOf(id).id),

  getStyle: (): string => styleOf(settings.get('corvStyle')).id,

  defaultWallpaper(isDark: boolean): string | null {
    const { ntp } = styleOf(settings.get('corvStyle'))
    return ntp && FOLDER + ntp[isDark ? 1 : 0]
  },
}
