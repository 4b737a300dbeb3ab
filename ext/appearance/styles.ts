export interface Style {
  /** As the setting `corvStyle` stores it. */
  id: string
  name: string
  /** A few words on its look. */
  description: string
  icon: `carbon:${string}`
  /** The background that pickers paint as its sample. */
  swatch: string
  /** The new tab page's wallpaper under `ext/corvella/`, for light and for dark. */
  ntp: readonly [light: string, dark: string] | null
}

const gradient = (stops: string) => `linear-gradient(135deg, ${stops})`
const backgrounds = (light: string, dark: string) =>
  [`backgrounds/${light}.jpg`, `backgrounds/${dark}.jpg`] as const

/** The appearance styles; the first is the default. Their colours are in `ui/appearance/`. */
export const STYLES: readonly [Style, ...Style[]] = [
  {
    id: 'neon',
    name: 'Neon',
    description:
      'glass panels, glowing accents and a monospace address bar (hacker, developer and gamer look)',
    icon: 'carbon:lightning',
    swatch: gradient('#00e5ff, #ff2bd6'),
    ntp: ['theme/ntp-neon-light.jpg', 'theme/ntp-neon-dark.jpg'],
  },
  {
    id: 'classic',
    name: 'Classic',
    description: 'plain, clean and quiet',
    icon: 'carbon:paint-brush',
    swatch: gradient('#e8eef9, #0b57d0'),
    ntp: null,
  },
  {
    id: 'sunset',
    name: 'Sunset',
    description: 'warm coral and peach',
    icon: 'carbon:sunset',
    swatch: gradient('#ffb070, #ff6f9d'),
    ntp: backgrounds('ocean', 'ocean'),
  },
  {
    id: 'forest',
    name: 'Forest',
    description: 'calm sage and pine greens',
    icon: 'carbon:tree',
    swatch: gradient('#b8dcb4, #2f7d4f'),
    ntp: backgrounds('forest', 'winter'),
  },
  {
    id: 'ocean',
    name: 'Ocean',
    description: 'fresh aqua and teal',
    icon: 'carbon:sailboat-coastal',
    swatch: gradient('#7fe0f0, #1c64d6'),
    ntp: backgrounds('beach', 'deepsea'),
  },
  {
    id: 'sakura',
    name: 'Sakura',
    description: 'soft cherry-blossom pink',
    icon: 'carbon:favorite',
    swatch: gradient('#ffd3e4, #c2185b'),
    ntp: backgrounds('sunrise', 'lanterns'),
  },
  {
    id: 'midnight',
    name: 'Midnight',
    description: 'deep navy with gold accents',
    icon: 'carbon:moon',
    swatch: gradient('#121733, #f5c451'),
    ntp: backgrounds('galaxy', 'city'),
  },
  {
    id: 'mono',
    name: 'Mono',
    description: 'black and white, sharp and flat',
    icon: 'carbon:contrast',
    swatch: gradient('#ffffff 50%, #000000 50%'),
    ntp: null,
  },
  {
    id: 'paper',
    name: 'Paper',
    description: 'warm ivory with serif headings',
    icon: 'carbon:document',
    swatch: gradient('#faf3e3, #8b4513'),
    ntp: backgrounds('dunes', 'dunes'),
  },
  {
    id: 'glass',
    name: 'Glass',
    description: 'frosted violet gradient',
    icon: 'carbon:cube',
    swatch: gradient('#dfe6ff, #b07bff, #ff9ad5'),
    ntp: backgrounds('waves', 'aurora'),
  },
]

/** The style that a stored value stands for. */
export const styleOf = (stored: unknown): Style => STYLES.find(({ id }) => id === stored) ?? STYLES[0]
