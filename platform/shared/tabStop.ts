/** Whether Tab may stop at an element that can have the focus. A script can give it to more, such as a dialog itself. */
export const isTabStop = (element: Element): boolean => !element.matches('[tabindex^="-"], dialog')
