const CYAN = '#00e5ff'
const VIOLET = '#7b5cff'
const MAGENTA = '#ff2bd6'

const svg = (width, height, content) =>
  `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">${content}</svg>`

const stops = colors =>
  colors
    .map((color, index) => `<stop offset="${index / (colors.length - 1)}" stop-color="${color}"/>`)
    .join('')

const gradient = (id, [x1, y1, x2, y2], colors) =>
  `<linearGradient id="${id}" gradientUnits="userSpaceOnUse" x1="${x1}" y1="${y1}" x2="${x2}" y2="${y2}">${stops(colors)}</linearGradient>`

const blur = (id, radius) =>
  `<filter id="${id}" x="-50%" y="-50%" width="200%" height="200%"><feGaussianBlur stdDeviation="${radius}"/></filter>`

/** The browser's bird as a lit tube. */
export function drawEmblem() {
  const bird = `
    <path d="M166 90A60 60 0 1 0 166 166" fill="none" stroke="url(#tube)" stroke-width="24" stroke-linecap="round"/>
    <path d="M156 74 216 104 164 112Z" fill="${MAGENTA}" stroke="${MAGENTA}" stroke-width="6" stroke-linejoin="round"/>`
  return svg(
    256,
    256,
    `${gradient('night', [0, 0, 256, 256], ['#0d1b2c', '#0a0d17', '#1d0c28'])}
    ${gradient('tube', [90, 60, 150, 200], ['#6df1ff', CYAN, VIOLET])}
    ${gradient('edge', [0, 0, 256, 256], [CYAN, VIOLET, MAGENTA])}
    ${blur('glow', 11)}
    <rect x="2" y="2" width="252" height="252" rx="56" fill="url(#night)" stroke="url(#edge)" stroke-width="4"/>
    <g filter="url(#glow)" opacity="0.85">${bird}</g>
    ${bird}
    <circle cx="143" cy="77" r="6.5" fill="#0a0d17"/>`,
  )
}

const WIDTH = 2560
const HEIGHT = 1440
const THREADS = 34

const MODES = {
  dark: {
    sky: ['#060911', '#0a0e1b', '#0d0b1e'],
    ribbon: [CYAN, '#3d8bff', VIOLET, MAGENTA],
    haze: 0.3,
    glow: 0.5,
  },
  light: {
    sky: ['#f1f8fd', '#f5f7fb', '#f7f2fc'],
    ribbon: ['#00c3e6', '#4d9bff', '#8f75ff', '#ff4fdc'],
    haze: 0.24,
    glow: 0.26,
  },
}

/** A soft light, fading as a bell does so that it has no edge. */
function haze(id, [x, y, radius], color, strength) {
  const steps = Array.from({ length: 11 }, (_, step) => {
    const opacity = strength * Math.cos((step / 10) * (Math.PI / 2)) ** 3
    return `<stop offset="${step / 10}" stop-color="${color}" stop-opacity="${opacity.toFixed(4)}"/>`
  })
  return `<radialGradient id="${id}">${steps.join('')}</radialGradient><circle cx="${x}" cy="${y}" r="${radius}" fill="url(#${id})"/>`
}

/** One thread of a ribbon that twists as it dips under the middle, where the home card stands. */
function thread(share) {
  const points = Array.from({ length: 161 }, (_, step) => {
    const along = step / 160
    const dip = 1230 - 560 * (2 * along - 0.9) ** 2 + 50 * Math.sin(along * 7.5 + 0.6)
    const breadth = 130 + 250 * Math.abs(2 * along - 0.9) ** 1.6
    const y = dip + breadth * (share - 0.5) * 1.5 * Math.cos(along * 7.2 + share * 1.7 - 0.5)
    return `${(along * (WIDTH + 40) - 20).toFixed(1)} ${y.toFixed(1)}`
  })
  return `M${points.join('L')}`
}

export function drawWallpaper(mode) {
  const { sky, ribbon, haze: strength, glow } = MODES[mode]
  const threads = Array.from({ length: THREADS }, (_, index) => {
    const share = index / (THREADS - 1)
    return `<path d="${thread(share)}" stroke-width="1.7" opacity="${(0.1 + 0.6 * share ** 2).toFixed(3)}"/>`
  })
  return svg(
    WIDTH,
    HEIGHT,
    `${gradient('sky', [0, 0, 600, HEIGHT], sky)}
    ${gradient('ribbon', [0, 0, WIDTH, 0], ribbon)}
    ${blur('glow', 26)}
    <rect width="${WIDTH}" height="${HEIGHT}" fill="url(#sky)"/>
    ${haze('left', [120, 1000, 1250], CYAN, strength * 0.8)}
    ${haze('low', [1450, 1500, 1100], VIOLET, strength)}
    ${haze('right', [2500, 520, 1200], MAGENTA, strength * 0.7)}
    <g fill="none" stroke="url(#ribbon)">
      <path d="${thread(1)}" stroke-width="34" opacity="${glow}" filter="url(#glow)"/>
      ${threads.join('')}
      <path d="${thread(1)}" stroke-width="3.5"/>
    </g>`,
  )
}
