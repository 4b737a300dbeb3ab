// biome-ignore-all lint/performance/useDomNodeTextContent: a control is known by what the user sees of its label

/** A list's options stand in the label that is around it, each on its own line. They are no part of its name. */
export const labelText = (label: Element, control: Element): string =>
  `\n${(label as HTMLElement).innerText ?? label.textContent}\n`
    .replace(`\n${(control as HTMLElement).innerText}\n`, '\n')
    .trim()
