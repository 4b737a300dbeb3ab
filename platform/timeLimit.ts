/**
 * What the call gives, or `late` once `limit` milliseconds have passed; the call itself goes on. A failure within the
 * limit is passed on.
 */
export async function withinLimit<Value, Late = undefined>(
  call: Value | Promise<Value>,
  limit: number,
  late?: Late,
): Promise<Value | Late> {
  let timer: NodeJS.Timeout | undefined
  const timeIsUp = new Promise<Late>(resolve => {
    timer = setTimeout(resolve, limit, late as Late)
  })
  try {
    return await Promise.race([call, timeIsUp])
  } finally {
    clearTimeout(timer)
  }
}
