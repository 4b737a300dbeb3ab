import { corvTheme } from '../appearance/corvTheme.ts'
import { swallow } from '../util/debug.ts'
import { ipc } from '../util/ipc.ts'
import { settings } from '../util/settings/settings.ts'
import { isDarkMode } from '../util/theme.ts'
import { statistics } from '../windows/statistics.ts'
import { createGallery, type GalleryTile } from './newTabGallery.ts'

const FOLDER = 'ext/corvella/backgrounds/'
/** The pictures that come with the browser, in the order of the gallery. */
const BACKGROUNDS = {
  aurora: 'Aurora',
  ocean: 'Ocean dusk',
  sunrise: 'Lilac peaks',
  forest: 'Misty forest',
  nebula: 'Ringed planet',
  crystals: 'Crystal field',
  waves: 'Silk waves',
  spheres: 'Pastel spheres',
  terraces: 'Rice terraces',
  beach: 'Tropical beach',
  mayon: 'Mayon volcano',
  city: 'City lights',
  dunes: 'Desert dunes',
  lanterns: 'Lantern lake',
  deepsea: 'Deep sea',
  winter: 'Winter cabin',
  galaxy: 'Spiral galaxy',
  bokeh: 'Bokeh glow',
  gems: 'Glass gems',
}

type BuiltIn = keyof typeof BACKGROUNDS
type Choice = 'default' | 'custom' | BuiltIn

const background = document.getElementById('ntp-background') as HTMLImageElement
const picker = document.getElementById('ntp-image-picker') as HTMLButtonElement

let ownPicture: string | undefined
let hasBackground = false

const isBuiltIn = (choice: unknown): choice is BuiltIn =>
  typeof choice === 'string' && Object.hasOwn(BACKGROUNDS, choice)

const gallery = createGallery(picker, { getTiles, getActions })

/** The picture behind the new tab page, and the gallery in which the user chooses it. */
export const newTabPage = {
  getChoice(): Choice {
    const stored = settings.get('ntpBackground')
    if (stored === 'default' || stored === 'custom' || isBuiltIn(stored)) return stored
    return ownPicture ? 'custom' : 'default'
  },

  showImage(address: string): void {
    background.src = address
    background.hidden = false
    hasBackground = true
    document.body.classList.add('ntp-has-background')
  },

  hideImage(): void {
    background.hidden = true
    background.removeAttribute('src')
    hasBackground = false
    document.body.classList.remove('ntp-has-background')
  },

  async reloadBackground(): Promise<void> {
    ownPicture = await ipc.invoke('readNewTabBackground').catch(swallow)
    const choice = newTabPage.getChoice()
    if (isBuiltIn(choice)) newTabPage.showImage(`${FOLDER}${choice}.jpg`)
    else if (choice === 'custom' && ownPicture) newTabPage.showImage(ownPicture)
    else newTabPage.hideImage()
    gallery.refresh()
  },

  async choose(choice: Choice): Promise<void> {
    settings.set('ntpBackground', choice)
    await newTabPage.reloadBackground()
  },

  async uploadPicture(): Promise<void> {
    if (await ipc.invoke('chooseNewTabBackground').catch(() => false)) await newTabPage.choose('custom')
  },

  async removePicture(): Promise<void> {
    await ipc.invoke('removeNewTabBackground')
    if (newTabPage.getChoice() === 'custom') settings.set('ntpBackground', 'default')
    await newTabPage.reloadBackground()
  },

  initialize(): void {
    statistics.registerGetter('ntpHasBackground', () => hasBackground)
    newTabPage.reloadBackground()
  },
}

function themeTile(): GalleryTile {
  const wallpaper = corvTheme.defaultWallpaper(isDarkMode)
  const ofDefaultStyle = wallpaper && /ntp-neon-(light|dark)\.jpg$/.exec(wallpaper)?.[1]
  const preview = ofDefaultStyle
    ? `${FOLDER}thumbs/default-${ofDefaultStyle}.jpg`
    : wallpaper?.replace('/backgrounds/', '/backgrounds/thumbs/')
  return {
    label: wallpaper ? 'Theme default' : 'None',
    preview,
    isSelected: newTabPage.getChoice() === 'default',
    choose: () => newTabPage.choose('default'),
  }
}

function ownTile(): GalleryTile {
  if (!ownPicture) {
    return { label: 'Upload a picture', icon: 'carbon:cloud-upload', choose: newTabPage.uploadPicture }
  }
  return {
    label: 'Your picture',
    preview: ownPicture,
    isSelected: newTabPage.getChoice() === 'custom',
    choose: () => newTabPage.choose('custom'),
  }
}

function getTiles(): GalleryTile[] {
  const builtIn = Object.entries(BACKGROUNDS).map(([id, label]) => ({
    label,
    preview: `${FOLDER}thumbs/${id}.jpg`,
    isSelected: newTabPage.getChoice() === id,
    choose: () => newTabPage.choose(id as BuiltIn),
  }))
  return [themeTile(), ...builtIn, ownTile()]
}

function getActions(): [caption: string, run: () => void][] {
  if (!ownPicture) return []
  return [
    ['Change picture', newTabPage.uploadPicture],
    ['Remove picture', newTabPage.removePicture],
  ]
}
