/** The dictionary takes a second to load. Whoever writes a text may soon ask about a word of it. */
export function announceWriting(): void {
  addEventListener('beforeinput', () => corvellaPage.send('writingBegan'), {
    capture: true,
    passive: true,
    once: true,
  })
}
