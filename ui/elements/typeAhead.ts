const pause = 700

/**
 * Finds rows by typed letters. Letters typed without a pause are read as the beginning of a row's text; one letter
 * again and again walks through the rows that begin with it.
 */
export function createTypeAhead(): (letter: string, texts: string[], current: number) => number {
  let typed = ''
  let typedAt = 0
  return (letter, texts, current) => {
    const now = performance.now()
    const earlier = now - typedAt < pause ? typed : ''
    typed = earlier === letter ? letter : earlier + letter
    typedAt = now
    const first = typed.length === 1 ? current + 1 : Math.max(current, 0)
    const start = typed.toLowerCase()
    const inOrder = texts.map((_, offset) => (first + offset) % texts.length)
    return inOrder.find(index => texts[index]!.toLowerCase().startsWith(start)) ?? -1
  }
}
