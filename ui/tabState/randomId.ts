/** For a new tab or task. */
export const getRandomId = (): number => Math.round(Math.random() * 1e17)
