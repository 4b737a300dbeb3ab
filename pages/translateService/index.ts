import { LatencyOptimisedTranslator, TranslatorBacking } from '@browsermt/bergamot-translator'
import { MODEL_SERVER, type TranslationRequest } from '../../messages/translation.ts'
import { askProgram, onNotice } from '../shared/program.ts'
import { detectLanguages } from './detectLanguages.ts'
import { type ModelPair, readRegistry } from './registry.ts'

const modelBaseUrl = `${MODEL_SERVER}translation-models-v1`
const registryUrl = `${modelBaseUrl}/registry.json`

class ModelBacking extends TranslatorBacking {
  override async loadModelRegistery(): Promise<ModelPair[]> {
    const answer = await fetch(registryUrl, { credentials: 'omit' })
    if (!answer.ok) throw new Error(`The model server answered ${answer.status}`)
    return readRegistry(await answer.json(), modelBaseUrl)
  }
}

async function startTranslator(): Promise<LatencyOptimisedTranslator> {
  const options = { registryUrl, cacheSize: 0, downloadTimeout: 0 }
  const backing = new ModelBacking(options)
  await backing.registry
  const translator = new LatencyOptimisedTranslator(options, backing)
  await translator.worker
  return translator
}

async function answer(translator: LatencyOptimisedTranslator, request: TranslationRequest): Promise<void> {
  const { session, query, lang: to } = request
  const translatedText = [...query]
  for (const [index, from] of detectLanguages(query).entries()) {
    if (!from || from === to) continue
    try {
      const text = query[index]!
      const { target } = await translator.translate({ from, to, text, html: false, qualityScores: false })
      translatedText[index] = target.text
    } catch (error) {
      console.warn('A text stays as it is:', error)
    }
  }
  askProgram({ message: 'translation-response', session, translatedText })
}

const translator = await startTranslator().catch(error => console.warn('Nothing can be translated:', error))
onNotice(notice => {
  if (translator && notice.message === 'translation-request') answer(translator, notice)
})
askProgram({ message: 'translationServiceStarted', isReady: translator !== undefined })
