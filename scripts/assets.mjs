import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import sharp from 'sharp'
import { AVATARS, drawAvatar } from './assets/avatars.mjs'
import { drawExtensionIcon } from './assets/extension.mjs'
import { composeTrack, encode } from './assets/music.mjs'
import { drawEmblem, drawWallpaper } from './assets/neon.mjs'
import { root } from './process.mjs'

// Draws the avatars, Neon's pictures and the icon of new extensions, and composes the launch music. It is run by hand, with `node
// scripts/assets.mjs`, and its results are committed: the build only copies them.

function write(name, content) {
  const file = join(root, 'ext/corvella', name)
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, content)
  console.log(`${name}: ${Math.ceil(content.length / 1024)} KB`)
}

const picture = svg => sharp(Buffer.from(svg))

const list = []
for (const [name, shapes] of Object.entries(AVATARS)) {
  const file = `avatar-${String(list.length + 1).padStart(2, '0')}.png`
  write(`avatars/${file}`, await picture(drawAvatar(shapes)).png({ palette: true }).toBuffer())
  list.push({ file, name })
}
write('avatars/avatars.json', `${JSON.stringify(list, null, 2)}\n`)

write('theme/emblem-neon.png', await picture(drawEmblem()).png().toBuffer())
for (const mode of ['light', 'dark']) {
  // Full colour resolution, or the thin bright lines turn grey.
  const wallpaper = await picture(drawWallpaper(mode))
    .resize(1920)
    .jpeg({ quality: 94, chromaSubsampling: '4:4:4' })
    .toBuffer()
  write(`theme/ntp-neon-${mode}.jpg`, wallpaper)
  write(`backgrounds/thumbs/default-${mode}.jpg`, await sharp(wallpaper).resize(320).jpeg().toBuffer())
}

for (const size of [16, 32, 48, 128]) {
  const icon = await picture(drawExtensionIcon()).resize(size).png().toBuffer()
  write(`extension-template/icons/icon${size}.png`, icon)
}

write('audio/launch-music.mp3', await encode(composeTrack()))
