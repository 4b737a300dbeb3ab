import { historySteps } from '../../ext/history/steps.ts'
import type { PageView } from '../../platform/pages/pageView.ts'

export const canStepBack = async (page: PageView): Promise<boolean> =>
  historySteps.back(await page.getNavigationHistory()) !== 0

export const stepBack = async (page: PageView): Promise<void> =>
  page.goToOffset(historySteps.back(await page.getNavigationHistory()))

export const stepForward = async (page: PageView): Promise<void> =>
  page.goToOffset(historySteps.forward(await page.getNavigationHistory()))
