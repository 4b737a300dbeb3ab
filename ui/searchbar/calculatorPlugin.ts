import { l } from '../../localization/index.ts'
import { calculate, isCalculation } from './calculate.ts'
import { searchbarPlugins } from './searchbarPlugins.ts'

const NAME = 'calculatorPlugin'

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
      trigger: isCalculation,
      showResults(text) {
        const result = calculate(text)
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
