/** Ctrl, Shift and the middle button leave the page where it is, as they do on a link. */
export const isForNewTab = (press: MouseEvent | KeyboardEvent): boolean =>
  press.ctrlKey || press.metaKey || press.shiftKey || ('button' in press && press.button === 1)
