import type { ColorRecord } from '../../messages/tabState.ts'
import { tabs, tasks } from '../tabState/tabState.ts'
import { colorBorder } from '../util/border.ts'
import { loadPicture } from '../util/pictures.ts'
import { settings } from '../util/settings/settings.ts'
import { isDarkMode } from '../util/theme.ts'
import { tabRecord, updateTab, webviews } from '../webviews/webviews.ts'
import {
  type Color,
  dominantColor,
  isMidtone,
  luminance,
  type Surroundings,
  toColorRecord,
} from './siteColor.ts'

type FrameColors = Pick<ColorRecord, 'color'> & { textColor: string; isLowContrast?: boolean }

const defaultColors = {
  private: { color: 'rgb(53, 54, 58)', textColor: 'white' },
  lightMode: { color: 'var(--corv-frame)', textColor: 'rgb(31, 31, 31)' },
  darkMode: { color: 'var(--corv-frame)', textColor: 'white' },
} satisfies Record<string, FrameColors>

const NEVER_DARK = -1
const CLOCK_INTERVAL = 5 * 60 * 1000
/** The icon's colour can wait for a quiet moment, up to this long. */
const IDLE_LIMIT = 1000

let ownCanvas: OffscreenCanvasRenderingContext2D | undefined
/** The icon that each tab's page announced last. */
const announcedIcons = new Map<string, string>()
let hours = readHours()

function readHours(): number {
  const now = new Date()
  return now.getHours() + now.getMinutes() / 60
}

const surroundings = (): Surroundings => ({
  hours,
  isDark: isDarkMode,
  dimsAtNight: settings.get('darkMode') !== NEVER_DARK,
})

/** Made at the first use, as a window's start has none. */
function getCanvas(): OffscreenCanvasRenderingContext2D {
  ownCanvas ??= new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true })!
  return ownCanvas
}

function getColorFromString(color: string): Color {
  const canvas = getCanvas()
  canvas.clearRect(0, 0, 1, 1)
  canvas.fillStyle = color
  canvas.fillRect(0, 0, 1, 1)
  const [r = 0, g = 0, b = 0] = canvas.getImageData(0, 0, 1, 1).data
  return { r, g, b }
}

/** Nothing for a picture that can't be shown or has no size. */
async function getColorFromImage(address: string): Promise<Color | undefined> {
  const image = new Image()
  image.src = (await loadPicture(address)) ?? ''
  const isReady = await image.decode().then(
    () => true,
    () => false,
  )
  const { naturalWidth: width, naturalHeight: height } = image
  if (!isReady || width === 0 || height === 0) return undefined
  const canvas = getCanvas()
  canvas.canvas.width = width
  canvas.canvas.height = height
  canvas.drawImage(image, 0, 0)
  return dominantColor(canvas.getImageData(0, 0, width, height))
}

const idle = () => new Promise(resolve => requestIdleCallback(resolve, { timeout: IDLE_LIMIT }))

function colorsOfSelectedTab(): FrameColors | undefined {
  const tab = tabRecord(tabs.getSelected())
  if (!tab) return undefined
  if (tab.private) return defaultColors.private
  const ofSite = tabColor.useSiteTheme ? (tab.themeColor ?? tab.backgroundColor) : undefined
  return ofSite ?? (isDarkMode ? defaultColors.darkMode : defaultColors.lightMode)
}

/** Only offers them: `appearance/frame.css` decides between these and the style's. */
function setColor(colors: FrameColors): void {
  const { color, textColor, isLowContrast = false } = colors
  const { style, classList } = document.body
  const isChange = style.getPropertyValue('--theme-background-color') !== color
  const hasFrameColor = colors !== defaultColors.lightMode && colors !== defaultColors.darkMode
  style.setProperty('--theme-background-color', color)
  style.setProperty('--theme-foreground-color', textColor)
  classList.toggle('has-frame-color', hasFrameColor)
  classList.toggle('has-midtone-frame', hasFrameColor && isMidtone(getColorFromString(color)))
  classList.toggle('dark-theme', textColor === 'white')
  classList.toggle('theme-background-low-contrast', isLowContrast)
  if (isChange) colorBorder()
}

/** The colours of the window's frame, and those of every tab's page. */
export const tabColor = {
  /** The frame wears the colour of the site. */
  useSiteTheme: false,

  updateFromThemeColor(color: string | null, tabId: string): void {
    const themeColor = color ? toColorRecord(getColorFromString(color), surroundings()) : null
    updateTab(tabId, { themeColor })
  },

  async updateFromImage([address]: readonly string[], tabId: string): Promise<void> {
    const tab = tabRecord(tabId)
    if (!address || !tab || tab.private) return
    announcedIcons.set(tabId, address)
    await idle()
    const color = await getColorFromImage(address)
    // The page may have gone on to another icon, or the tab to another page.
    if (!color || announcedIcons.get(tabId) !== address) return
    updateTab(tabId, {
      backgroundColor: toColorRecord(color, surroundings()),
      favicon: { url: address, luminance: luminance(color) },
    })
  },

  updateColors(): void {
    const colors = colorsOfSelectedTab()
    if (colors) setColor(colors)
  },

  initialize(): void {
    webviews.bindEvent('page-favicon-updated', async (tabId, icons) => {
      await tabColor.updateFromImage(icons, tabId)
      if (tabId === tabs.getSelected()) tabColor.updateColors()
    })
    webviews.bindEvent('did-change-theme-color', (tabId, color) => {
      tabColor.updateFromThemeColor(color, tabId)
      if (tabId === tabs.getSelected()) tabColor.updateColors()
    })
    // Not when a load begins: after a download or an empty answer the page is still the same.
    webviews.bindEvent('did-navigate', tabId => {
      announcedIcons.delete(tabId)
      // The frame is not drawn now, so that it goes straight from the old page's colour to the new one's.
      updateTab(tabId, { backgroundColor: null, favicon: null })
    })
    webviews.bindEvent('did-finish-load', tabColor.updateColors)
    tasks.on('tab-selected', tabColor.updateColors)
    tasks.on('tab-destroyed', tabId => announcedIcons.delete(tabId))
    addEventListener('themechange', tabColor.updateColors)
    settings.listen('siteTheme', value => {
      tabColor.useSiteTheme = value === true
      tabColor.updateColors()
    })
    setInterval(() => {
      hours = readHours()
    }, CLOCK_INTERVAL)
  },
}
