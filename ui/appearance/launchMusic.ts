import { isMusicOn, musicVolume, TRACK } from '../../ext/appearance/launchMusic.ts'
import { clamp } from '../../ext/clamp.ts'
import { startRecord } from '../util/ipc.ts'
import { settings } from '../util/settings/settings.ts'

const START_DELAY = 600
const FADE_IN = 2500
const FADE_OUT = 1200
const FADE_STEP = 50

let player: HTMLAudioElement | undefined
let fadeTimer: ReturnType<typeof setInterval> | undefined

const isOn = () => isMusicOn(settings.get('launchMusicEnabled'))
const targetVolume = () => musicVolume(settings.get('launchMusicVolume'))

function endFade(): void {
  clearInterval(fadeTimer)
  fadeTimer = undefined
}

function fadeTo(target: number, duration: number, then?: () => void): void {
  endFade()
  const fading = player
  if (!fading) return
  const from = fading.volume
  const started = performance.now()
  fadeTimer = setInterval(() => {
    const share = Math.min(1, (performance.now() - started) / duration)
    fading.volume = clamp(from + (target - from) * share, 0, 1)
    if (share < 1) return
    endFade()
    then?.()
  }, FADE_STEP)
}

function release(): void {
  endFade()
  if (!player) return
  player.pause()
  URL.revokeObjectURL(player.src)
  player.removeAttribute('src')
  // Loading nothing frees the decoded track.
  player.load()
  player = undefined
}

/** A short piece with which the first window of a run greets its user. */
export const launchMusic = {
  initialize(): void {
    Object.assign(globalThis, { corvLaunchMusic: launchMusic })
    if (!startRecord.mayPlayMusic) return
    if (isOn()) setTimeout(() => isOn() && launchMusic.play(), START_DELAY)
    settings.listen('launchMusicEnabled', () => {
      if (!isOn()) launchMusic.stop()
    })
    settings.listen('launchMusicVolume', () => {
      if (player && !player.paused && fadeTimer === undefined) player.volume = targetVolume()
    })
  },

  async play(): Promise<void> {
    if (player) return
    const own = new Audio()
    player = own
    own.volume = 0
    own.addEventListener('ended', release)
    try {
      const response = await fetch(TRACK.file)
      if (!response.ok) throw new Error(`${TRACK.file}: status ${response.status}`)
      const track = await response.blob()
      if (player !== own) return
      own.src = URL.createObjectURL(track)
      await own.play()
      // Switched off while playback began, it is fading out already.
      if (player === own && fadeTimer === undefined) fadeTo(targetVolume(), FADE_IN)
    } catch (error) {
      if (player !== own) return
      console.warn('launch music could not play', error)
      release()
    }
  },

  stop(): void {
    if (launchMusic.isPlaying()) fadeTo(0, FADE_OUT, release)
    else release()
  },

  isPlaying: (): boolean => player?.paused === false,

  volume: (): number => player?.volume ?? 0,

  /** How far the track has come, in seconds. */
  currentTime: (): number => player?.currentTime ?? 0,
}
