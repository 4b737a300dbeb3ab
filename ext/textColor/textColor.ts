/**
 * Whether black or white text reads better on a colour, as a small neural network has learnt it from people's
 * choices: one hidden layer of three nodes.
 */
interface Node {
  bias: number
  weights: readonly [number, number, number]
}

const hidden: readonly [Node, Node, Node] = [
  {
    bias: 14.176907520571566,
    weights: [-3.2764240497480652, -16.90247884718719, -2.9976364179397814],
  },
  {
    bias: 9.086071102351246,
    weights: [-4.327474143397604, -15.780660155750773, 2.879230202567851],
  },
  {
    bias: 22.274487339773476,
    weights: [-3.5830205067960965, -25.498384261673618, -6.998329189107962],
  },
]

const black: Node = {
  bias: 17.873962570788997,
  weights: [-15.542217788633987, -13.377152708685674, -24.52215186113144],
}

type Inputs = readonly [number, number, number]

function activate({ bias, weights }: Node, [first, second, third]: Inputs): number {
  const sum = bias + weights[0] * first + weights[1] * second + weights[2] * third
  return 1 / (1 + Math.exp(-sum))
}

/** Channels from 0 to 1; above one half, `black` is the better text. */
export function runNetwork({ r, g, b }: { r: number; g: number; b: number }): { black: number } {
  const [one, two, three] = hidden
  const input: Inputs = [r, g, b]
  return { black: activate(black, [activate(one, input), activate(two, input), activate(three, input)]) }
}
