import type { Engine } from '../engine/engine.ts'
import { type RunningScript, runInExtension } from './ownExtension.ts'

export interface HiddenPageOptions {
  /** The engine keeps the page's storage under this name, whatever folder it is loaded from. */
  name: string
  /** For the page's files. */
  folder: string
  /** Defines the functions that the page offers, as globals. */
  script: string
}

/**
 * A page for work that needs a document, workers, WebAssembly or a lasting storage, and no eyes. It lives without
 * any window and runs at full speed.
 */
export const createHiddenPage = (
  engine: Engine,
  { name, folder, script }: HiddenPageOptions,
): RunningScript =>
  runInExtension(engine, {
    name,
    folder,
    manifest: {
      permissions: ['offscreen', 'unlimitedStorage'],
      background: { service_worker: 'start.js' },
      content_security_policy: { extension_pages: "script-src 'self' 'wasm-unsafe-eval'; object-src 'self'" },
    },
    files: {
      'start.js':
        "chrome.offscreen.createDocument({ url: 'page.html', reasons: ['WORKERS'], justification: 'service' })",
      'page.html': '<!doctype html><meta charset="utf-8">',
    },
    host: { type: 'background_page', file: 'page.html' },
    script,
  })
