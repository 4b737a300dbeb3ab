import { loadLanguage } from '../../localization/index.ts'
import { swallow } from '../../platform/debug.ts'
import type { Profile } from '../startup/profile.ts'
import { chooseLanguage } from './chooseLanguage.ts'

export const appName = 'Corvella'
/** Written in by the build. */
export const appVersion = process.env.CORVELLA_VERSION ?? '0.0.0'

/** A file that the build has put beside the program, such as a worker's script. */
export const builtFile = (name: string): URL => new URL(name, import.meta.url)

export const args = process.argv.slice(2)

export const isDevelopmentMode = args.includes('--development-mode')
export const isDebuggingEnabled = args.includes('--debug-browser')

/** The program has restarted itself: the user goes on where they were, whatever they chose for a start. */
export const RELAUNCHED = '--relaunched'
export const isRelaunched = args.includes(RELAUNCHED)

/** The running profile, and its folder, under which every file of the program lives. */
export let corvProfile: Profile
export let userDataPath: string
/** The interface language, such as "de" or "en-US"; it stays until the next start. */
export let language = 'en-US'

export function runProfile(profile: Profile): void {
  corvProfile = profile
  userDataPath = profile.dir
}

/** Takes the user's choice, or without one the language of the system. */
export async function speak(chosen: unknown): Promise<void> {
  language = chooseLanguage(chosen)
  await loadLanguage(language, builtFile('app/')).catch(swallow)
}
