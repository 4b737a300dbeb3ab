interface Owner {
  name: string
  isDefault?: boolean
  isGuest: boolean
}

/** What a window is called beside its page: "Corvella (Guest)". */
export function windowName(product: string, owner?: Owner): string {
  if (!owner) return product
  const { name, isDefault, isGuest } = owner
  const whose = isGuest ? 'Guest' : isDefault ? '' : name
  return whose ? `${product} (${whose})` : product
}
