/**
 * Whether Tab may stop at an element that can have the focus. A script can give it to more, such as a dialog itself or a
 * component that hands it on to its first field.
 */
export const isTabStop = (element: Element): boolean =>
  !element.matches('[tabindex^="-"], dialog') && !element.shadowRoot?.delegatesFocus
