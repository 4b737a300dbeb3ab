import { type ExtensionSummary, STORE_URL } from '../../messages/extensions.ts'
import type { Manifest } from '../../platform/extensions/manifest.ts'
import { language } from '../util/program.ts'
import { loadedExtension } from './extension.ts'
import { manifestIcon } from './icons.ts'
import {
  actionOf,
  backgroundTypeOf,
  dirReader,
  localizer,
  needsNetworking,
  optionsPageOf,
  permissionsOf,
  readManifestFile,
  textOr,
} from './manifest.ts'
import { rt } from './runState.ts'
import type { ExtensionRecord } from './state.ts'

function manifestOrNothing(folder: string): Manifest {
  try {
    return readManifestFile(folder)
  } catch {
    return {}
  }
}

export async function summary(entry: ExtensionRecord): Promise<ExtensionSummary> {
  const { id, source, path } = entry
  const loaded = loadedExtension(id)
  const manifest = loaded?.manifest ?? manifestOrNothing(path)
  const translate = localizer(manifest, dirReader(path), language)
  const { errors, unverified, warnings } = rt(id).log
  return {
    id,
    name: translate(textOr(manifest.name, '')) || entry.name || id,
    version: textOr(manifest.version, entry.version ?? ''),
    description: translate(textOr(manifest.description, '')),
    source,
    path,
    enabled: Boolean(entry.enabled),
    loaded: loaded !== undefined,
    installedAt: entry.installedAt ?? null,
    devAutoReload: Boolean(entry.devAutoReload),
    manifestVersion: typeof manifest.manifest_version === 'number' ? manifest.manifest_version : null,
    backgroundType: backgroundTypeOf(manifest),
    errors: structuredClone(errors),
    unverifiedErrors: structuredClone(unverified),
    warnings: [...warnings],
    hasAction: actionOf(manifest) !== null,
    hasPopup: Boolean(actionOf(manifest)?.default_popup),
    hasOptions: optionsPageOf(manifest) !== null,
    ...permissionsOf(manifest),
    homepageUrl: textOr(manifest.homepage_url, null),
    storeUrl: source === 'webstore' ? `${STORE_URL}/detail/${id}` : null,
    needsNetworking: needsNetworking(manifest),
    iconDataUrl: await manifestIcon({ id, path, manifest }, 48),
  }
}
