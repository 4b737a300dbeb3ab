import { historySteps } from '../../ext/history/steps.ts'
import type { PageView } from '../../platform/pages/pageView.ts'

const steps = historySteps()

export const canStepBack = async (page: PageView): Promise<boolean> =>
  steps.back(await page.getNavigationHistory()) !== 0

export const stepBack = async (page: PageView): Promise<void> =>
  page.goToOffset(steps.back(await page.getNavigationHistory()))

export const stepForward = async (page: PageView): Promise<void> =>
  page.goToOffset(steps.forward(await page.getNavigationHistory()))
