import { createMp3Encoder } from 'wasm-media-encoders'

const RATE = 44_100
const SECONDS = 19
const BAR = 3
const STEP = BAR / 12
/** Leaves room for what the encoder adds. */
const PEAK = 10 ** (-5 / 20)
const ECHO = { delay: STEP * 1.5, feedback: 0.42 }
const FADE_OUT = { from: 15, to: 18.4 }

/** As MIDI notes: B minor 9, G major 7, E minor 9, A with a fourth, and home to D major 9. */
const CHORDS = [
  { bass: 47, notes: [62, 66, 69, 73] },
  { bass: 43, notes: [62, 66, 67, 71] },
  { bass: 40, notes: [62, 66, 67, 71] },
  { bass: 45, notes: [62, 64, 69, 71] },
  { bass: 38, notes: [61, 64, 66, 69] },
]
/** Places in the chord, counted on into the next octave. */
const ARPEGGIO = [0, 2, 3, 4, 3, 2, 1, 3, 5, 6, 5, 3]
const LAST_ARPEGGIO = [1, 2, 3, 5, 6, 7]

const frequencyOf = note => 440 * 2 ** ((note - 69) / 12)
/** From 0 to 1 without a corner, which would be heard as a click. */
const ease = share => 0.5 - 0.5 * Math.cos(Math.PI * Math.min(1, Math.max(0, share)))

const pad = {
  overtones: [1, 0.32, 0.14, 0.05],
  length: BAR + 1.8,
  loudness: time => ease(time / 1.1) * ease((BAR + 1.8 - time) / 2.1),
}
const bass = { ...pad, overtones: [1, 0.4, 0.1] }
const pluck = {
  overtones: [1, 0.22, 0.07, 0.03],
  length: 2,
  loudness: time => ease(time / 0.012) * Math.exp(-3.6 * time) * ease((2 - time) / 0.3),
}

const silence = () => [new Float32Array(RATE * SECONDS), new Float32Array(RATE * SECONDS)]

/** `pan` goes from 0, left, to 1. */
function addNote([left, right], { overtones, length, loudness }, { note, start, gain, pan = 0.5 }) {
  const first = Math.round(start * RATE)
  const turn = 2 * Math.PI * frequencyOf(note)
  for (let at = 0; at < length * RATE && first + at < left.length; at++) {
    const time = at / RATE
    const wave = overtones.reduce((sum, share, index) => sum + share * Math.sin(turn * (index + 1) * time), 0)
    const value = wave * gain * loudness(time)
    left[first + at] += value * Math.cos((pan * Math.PI) / 2)
    right[first + at] += value * Math.sin((pan * Math.PI) / 2)
  }
}

/** Each echo comes from the other side, and duller. */
function addEcho([left, right]) {
  const delay = Math.round(ECHO.delay * RATE)
  let [fromLeft, fromRight] = [0, 0]
  for (let at = delay; at < left.length; at++) {
    fromLeft += 0.3 * (left[at - delay] - fromLeft)
    fromRight += 0.3 * (right[at - delay] - fromRight)
    left[at] += fromRight * ECHO.feedback
    right[at] += fromLeft * ECHO.feedback
  }
}

/** The samples of both channels. */
export function composeTrack() {
  const track = silence()
  CHORDS.forEach(({ notes }, bar) => {
    const pattern = bar === CHORDS.length - 1 ? LAST_ARPEGGIO : ARPEGGIO
    pattern.forEach((place, step) => {
      const note = notes[place % notes.length] + 12 * Math.floor(place / notes.length)
      const gain = (step % 3 === 0 ? 0.3 : 0.2) * (0.6 + 0.1 * bar)
      addNote(track, pluck, { note, start: bar * BAR + step * STEP, gain, pan: step % 2 ? 0.3 : 0.7 })
    })
  })
  addEcho(track)

  CHORDS.forEach((chord, bar) => {
    const start = bar * BAR
    addNote(track, bass, { note: chord.bass, start, gain: 0.16 })
    for (const note of chord.notes) {
      // Two voices a little out of tune with each other make it wide.
      addNote(track, pad, { note: note - 12.04, start, gain: 0.05, pan: 0.15 })
      addNote(track, pad, { note: note - 11.96, start, gain: 0.05, pan: 0.85 })
    }
  })

  const loudest = Math.max(
    ...track.map(channel => channel.reduce((max, value) => Math.max(max, Math.abs(value)), 0)),
  )
  const fade = time => ease((FADE_OUT.to - time) / (FADE_OUT.to - FADE_OUT.from))
  return track.map(channel => channel.map((value, at) => ((value * PEAK) / loudest) * fade(at / RATE)))
}

export async function encode(track) {
  const encoder = await createMp3Encoder()
  encoder.configure({ sampleRate: RATE, channels: 2, bitrate: 96 })
  // The encoder writes each answer over the one before.
  return Buffer.concat([Buffer.from(encoder.encode(track)), Buffer.from(encoder.finalize())])
}
