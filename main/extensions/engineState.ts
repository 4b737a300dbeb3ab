import { swallow } from '../../platform/debug.ts'
import type { HostPage } from '../../platform/extensions/hostPage.ts'
import { recordsOf, textsOf } from '../../platform/extensions/manifest.ts'
import { platform } from '../../platform/index.ts'
import type { Extension } from './extension.ts'
import { keptBy } from './kept.ts'
import { forgetChangingRules, hasRules, rulesetsOf } from './network/rules.ts'

/** To the engine every load is a fresh install. What it forgets is saved at each change, and put back. */

const RULES = 'declarativeNetRequest'

async function restoreRules(ext: Extension, page: HostPage): Promise<void> {
  const { dynamicRules, enabledRulesets, disabledRules } = keptBy(ext.id).value
  const removeRuleIds = recordsOf(await page.call(`${RULES}.getDynamicRules`)).map(({ id }) => id)
  if (dynamicRules.length + removeRuleIds.length > 0) {
    await page.call(`${RULES}.updateDynamicRules`, { removeRuleIds, addRules: dynamicRules })
  }
  const all = textsOf(rulesetsOf(ext).map(({ id }) => id))
  if (enabledRulesets) {
    await page.call(`${RULES}.updateEnabledRulesets`, {
      enableRulesetIds: all.filter(id => enabledRulesets.includes(id)),
      disableRulesetIds: all.filter(id => !enabledRulesets.includes(id)),
    })
  }
  for (const rulesetId of all.filter(id => disabledRules[id])) {
    await page.call(`${RULES}.updateStaticRules`, { rulesetId, disableRuleIds: disabledRules[rulesetId] })
  }
}

export async function restoreEngineState(ext: Extension, page: HostPage): Promise<void> {
  if (hasRules(ext)) await restoreRules(ext, page)
  // An alarm that was missed rings at once.
  for (const { name, scheduledTime: when, periodInMinutes } of keptBy(ext.id).value.alarms) {
    await page.call('alarms.create', name, { when, periodInMinutes }).catch(swallow)
  }
}

export async function keepAlarms(ext: Extension): Promise<void> {
  const kept = keptBy(ext.id)
  kept.value.alarms = recordsOf(await ext.callEngine('alarms.getAll'))
  kept.save()
}

export async function keepRules(ext: Extension): Promise<void> {
  forgetChangingRules(ext)
  platform.pages.forgetHeldFiles()
  const kept = keptBy(ext.id)
  const disabled = rulesetsOf(ext).map(async ({ id: rulesetId }) => {
    const ids = (await ext.callEngine(`${RULES}.getDisabledRuleIds`, { rulesetId })) as unknown[]
    return ids.length > 0 ? [[rulesetId, ids]] : []
  })
  const [dynamicRules, enabledRulesets, disabledRules] = await Promise.all([
    ext.callEngine(`${RULES}.getDynamicRules`).then(recordsOf),
    ext.callEngine(`${RULES}.getEnabledRulesets`).then(textsOf),
    Promise.all(disabled).then(entries => Object.fromEntries(entries.flat())),
  ])
  Object.assign(kept.value, { dynamicRules, enabledRulesets, disabledRules })
  kept.save()
}
