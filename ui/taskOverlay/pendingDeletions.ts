const CAN_BE_UNDONE_FOR = 10_000
const FADES_FOR = 500

interface DeletionSteps {
  /** The last chance to undo it. */
  fadeOut(taskId: string): void
  close(taskId: string): void
}

/** Tasks that the user has deleted and can still have back. They outlive the elements that show them. */
export function createPendingDeletions(steps: DeletionSteps) {
  const timers = new Map<string, ReturnType<typeof setTimeout>>()

  function undo(taskId: string): void {
    clearTimeout(timers.get(taskId))
    timers.delete(taskId)
  }

  function close(taskId: string): void {
    undo(taskId)
    steps.close(taskId)
  }

  function fadeOut(taskId: string): void {
    steps.fadeOut(taskId)
    timers.set(taskId, setTimeout(close, FADES_FOR, taskId))
  }

  return {
    has: (taskId: string): boolean => timers.has(taskId),

    /** The task that was deleted last. */
    get last(): string | undefined {
      return [...timers.keys()].at(-1)
    },

    add(taskId: string): void {
      undo(taskId)
      timers.set(taskId, setTimeout(fadeOut, CAN_BE_UNDONE_FOR, taskId))
    },

    undo,

    /** Nobody is there any more to undo them. */
    closeAll(): void {
      for (const taskId of [...timers.keys()]) close(taskId)
    },
  }
}
