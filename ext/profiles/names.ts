export const MAX_NAME = 40

/** The first free "Profile N", counted on from the profiles that there are. */
export function nextDefaultName(profiles: readonly { name: string }[]): string {
  for (let number = profiles.length + 1; number <= 999; number++) {
    const name = `Profile ${number}`
    if (!profiles.some(profile => profile.name === name)) return name
  }
  return 'Profile'
}
