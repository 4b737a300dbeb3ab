let isEnabled = false
let onDismiss: (() => void) | undefined

/** While a panel is modal, an overlay covers the rest of the window; a click on it asks the panel to close. */
export const modalMode = {
  enabled: (): boolean => isEnabled,

  toggle(enabled: boolean, listeners: { onDismiss?: () => void } = {}): void {
    isEnabled = enabled
    if (!enabled) onDismiss = undefined
    else if (listeners.onDismiss) onDismiss = listeners.onDismiss
    document.body.classList.toggle('is-modal-mode', enabled)
  },

  /** Asks the panel to close. */
  dismiss(): void {
    const dismiss = onDismiss
    onDismiss = undefined
    dismiss?.()
  },
}

document.getElementById('overlay')?.addEventListener('click', modalMode.dismiss)
