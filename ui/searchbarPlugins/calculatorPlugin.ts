import { l } from '../../localization/index.ts'
import { searchbarPlugins } from '../searchbar/searchbarPlugins.ts'

const NAME = 'calculatorPlugin'

/** Loaded for the first typed text. */
let calculator: typeof import('./calculate.ts') | undefined

async function copyResult(result: string): Promise<void> {
  await navigator.clipboard.writeText(result)
  const description = searchbarPlugins.getContainer(NAME).querySelector('.description-block')
  if (description) description.textContent = `${l('copied')}!`
}

/** Works out typed arithmetic. */
export const calculatorPlugin = {
  initialize(): void {
    searchbarPlugins.register(NAME, {
      delay: 200,
      trigger: text => calculator?.isCalculation(text) ?? text.length > 2,
      async showResults(text) {
        calculator ??= await import('./calculate.ts')
        const result = calculator.isCalculation(text) ? calculator.calculate(text) : undefined
        if (result === undefined) return undefined
        return () =>
          searchbarPlugins.addResult(NAME, {
            icon: 'carbon:calculator',
            title: result,
            descriptionBlock: l('clickToCopy'),
            click: () => copyResult(result),
          })
      },
    })
  },
}
