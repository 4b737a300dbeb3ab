declare module '@browsermt/bergamot-translator' {
  export interface Options {
    registryUrl: string
    cacheSize: number
    downloadTimeout: number
  }

  export class TranslatorBacking {
    constructor(options: Options)
    readonly registry: Promise<unknown[]>
    /** So spelled. Called by the constructor. */
    loadModelRegistery(): Promise<unknown[]>
  }

  export class LatencyOptimisedTranslator {
    constructor(options: Options, backing: TranslatorBacking)
    readonly worker: Promise<unknown>
    /** A call takes the place of one that still waits. */
    translate(request: {
      from: string
      to: string
      text: string
      html: boolean
      qualityScores: boolean
    }): Promise<{ target: { text: string } }>
  }
}
