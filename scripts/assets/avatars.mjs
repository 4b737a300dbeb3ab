/**
 * The avatars: a few bold shapes on a dark disc, in a square of 64. The disc keeps them apart from the ring in the
 * profile's colour, whichever that is; nothing is thinner than 3, which is one pixel in the toolbar.
 */
const INK = '#10151f'
const WHITE = '#f2f6fc'
const CYAN = '#22e1ff'
const PINK = '#ff4fd8'
const GREEN = '#3dffa8'
const YELLOW = '#ffd23f'
const ORANGE = '#ff8a3d'
const VIOLET = '#a98bff'
const RED = '#ff4d67'

const shape = (d, fill) => `<path d="${d}" fill="${fill}" stroke="${fill}" stroke-linejoin="round"/>`
const line = (d, stroke, width) =>
  `<path d="${d}" fill="none" stroke="${stroke}" stroke-width="${width}" stroke-linecap="round" stroke-linejoin="round"/>`
const box = (x, y, width, height, rx, fill) =>
  `<rect x="${x}" y="${y}" width="${width}" height="${height}" rx="${rx}" fill="${fill}"/>`
const dot = (cx, cy, r, fill) => `<circle cx="${cx}" cy="${cy}" r="${r}" fill="${fill}"/>`
const mirrored = (...shapes) =>
  `${shapes.join('')}<g transform="matrix(-1 0 0 1 64 0)">${shapes.join('')}</g>`
const turned = (degrees, ...shapes) => `<g transform="rotate(${degrees} 32 32)">${shapes.join('')}</g>`

export const AVATARS = {
  Gamepad: [
    shape(
      'M19 19H45C52 19 55 26 57 39C58 48 50 51 46 45L42 40H22L18 45C14 51 6 48 7 39C9 26 12 19 19 19Z',
      WHITE,
    ),
    line('M21 25V35M16 30H26', INK, 4),
    dot(40, 32.5, 3.4, PINK),
    dot(46.5, 27, 3.4, '#00a7d6'),
  ],
  Terminal: [line('M15 20L29 32L15 44', GREEN, 7), line('M35 44H49', WHITE, 7)],
  Robot: [
    line('M32 20V12', WHITE, 3),
    dot(32, 10, 4, RED),
    mirrored(box(8, 29, 8, 12, 2.5, RED)),
    box(14, 19, 36, 32, 8, WHITE),
    mirrored(dot(24, 31, 5, INK)),
    line('M25 43H39', INK, 4),
  ],
  Crystal: [
    shape('M20 14H44L55 27L32 56L9 27Z', '#0aa5e0'),
    shape('M20 14H44L55 27H9Z', CYAN),
    shape('M22 27H42L32 56Z', CYAN),
    shape('M32 14L42 27H22Z', WHITE),
  ],
  Katana: [
    turned(
      42,
      shape('M28 42C30 28 29 16 26 5C35 11 37 24 36 42Z', WHITE),
      box(27.5, 44, 8.5, 17, 2.5, RED),
      box(21, 40, 22, 5.5, 2.7, YELLOW),
    ),
  ],
  Headset: [
    line('M15 34V29A17 17 0 0 1 49 29V34', WHITE, 5.5),
    line('M48 42Q48 53 35 53', WHITE, 3.5),
    mirrored(box(9, 28, 13, 18, 5.5, ORANGE)),
    box(27, 49, 11, 8, 4, ORANGE),
  ],
  Invader: [
    shape('M25 42H39L45 55H19Z', YELLOW),
    shape('M19 28C19 8 45 8 45 28Z', WHITE),
    shape('M5 33C12 22 52 22 59 33C52 44 12 44 5 33Z', GREEN),
    mirrored(dot(19, 33, 3, INK)),
    dot(32, 34.5, 3, INK),
  ],
  'Hacker Mask': [
    shape('M32 7C44 11 52 25 52 37C52 47 43 54 32 57C21 54 12 47 12 37C12 25 20 11 32 7Z', VIOLET),
    shape('M32 20C39 22 46 28 46 35C46 43 39 49 32 51C25 49 18 43 18 35C18 28 25 22 32 20Z', INK),
    mirrored(shape('M21 30L29.5 33V36.5H22Z', WHITE)),
    shape('M24 41H40L32 47.5Z', GREEN),
  ],
  Rocket: [
    turned(
      45,
      shape('M26.5 46H37.5L32 60Z', YELLOW),
      mirrored(shape('M24 30L15 41V49L25 43Z', RED)),
      shape('M32 4C43 13 44 30 39 44H25C20 30 21 13 32 4Z', WHITE),
      dot(32, 23, 5, INK),
    ),
  ],
  'Circuit Chip': [
    ...[0, 90].map(degrees => turned(degrees, line('M23 11V53M32 9V55M41 11V53', YELLOW, 4))),
    box(16, 16, 32, 32, 5, WHITE),
    box(24, 24, 16, 16, 2.5, INK),
  ],
  Dragon: [
    shape('M27 20L18 8L35 16ZM20 27L7 20L25 19ZM17 37L6 35L19 27ZM17 46L9 47L18 37Z', YELLOW),
    shape(
      'M22 20C30 14 38 16 42 23L53 25C57 26 58 31 56 33H40L38 36L53 41C50 46 42 45 35 42C33 47 36 52 39 56C28 58 19 54 16 47C14 37 16 26 22 20Z',
      RED,
    ),
    shape('M30 23L38 26.5L31 29Z', INK),
    shape('M45 33H51L48 37Z', WHITE),
  ],
  'Cyber Cat': [
    shape('M14 11L26 20H38L50 11L53 36C53 48 43 54 32 54C21 54 11 48 11 36Z', PINK),
    box(15, 28, 34, 12, 6, INK),
    mirrored(line('M21.5 34H26.5', CYAN, 4.5)),
    shape('M28.5 44H35.5L32 48Z', INK),
  ],
}

export const drawAvatar = shapes =>
  `<svg xmlns="http://www.w3.org/2000/svg" width="256" height="256" viewBox="0 0 64 64">${dot(32, 32, 32, INK)}${shapes.join('')}</svg>`
