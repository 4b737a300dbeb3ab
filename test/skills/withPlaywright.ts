import { chromium } from 'playwright-core'

/** The shop's order as a tester would script it, in the first tab of the Chromium on a port. Gives each run's time. */
export async function timeOrders(port: number, shop: string, runs: number): Promise<number[]> {
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
  const page = browser.contexts()[0]!.pages()[0]!
  const times: number[] = []
  for (let run = 0; run < runs; run++) {
    const started = performance.now()
    await page.goto(`${shop}/`)
    await page.getByPlaceholder('Search').fill('teapot')
    await page.keyboard.press('Enter')
    await page.locator('li:nth-of-type(2) > button').click()
    await page.getByLabel('Size').selectOption('Large')
    await page.getByText('Gift wrap').click()
    await page.getByLabel('Courier').click()
    await page.getByLabel('Day').fill('2030-12-24')
    await page.getByLabel('Note').fill('Ring twice')
    await page.getByText('Buy').click()
    await page.waitForURL('**/order')
    times.push(performance.now() - started)
  }
  await browser.close()
  return times
}
