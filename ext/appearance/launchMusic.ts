export const TRACK = { file: 'ext/corvella/audio/launch-music.mp3', name: 'First Light' }

const DEFAULT_VOLUME = 0.5

/** What a stored value of the setting `launchMusicEnabled` stands for. */
export const isMusicOn = (stored: unknown): boolean => stored !== false

/** What a stored value of the setting `launchMusicVolume` stands for, from 0 to 1. */
export function musicVolume(stored: unknown): number {
  const volume = Number(stored ?? DEFAULT_VOLUME)
  return volume >= 0 && volume <= 1 ? volume : DEFAULT_VOLUME
}
