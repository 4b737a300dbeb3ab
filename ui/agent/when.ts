/** How long ago something was. */
export function when(time: number | null | undefined, now = Date.now()): string {
  if (!time) return 'never'
  const minutes = Math.round((now - time) / 60_000)
  if (minutes < 1) return 'just now'
  if (minutes < 60) return `${minutes} min ago`
  return minutes < 1440 ? `${Math.round(minutes / 60)} h ago` : new Date(time).toLocaleDateString()
}
