// The service worker. It stops when it has nothing to do, so whatever must last goes into chrome.storage.

async function showBadge(clicks) {
  await chrome.action.setBadgeBackgroundColor({ color: '#00b8cc' })
  await chrome.action.setBadgeText({ text: clicks === 0 ? '' : String(clicks) })
}

async function addClick() {
  const { clicks = 0 } = await chrome.storage.local.get('clicks')
  await chrome.storage.local.set({ clicks: clicks + 1 })
  await showBadge(clicks + 1)
  return { clicks: clicks + 1 }
}

/** One after the other: of two quick presses none gets lost. */
let counting = Promise.resolve()

// Also raised, with the reason "update", each time the extension reloads.
chrome.runtime.onInstalled.addListener(async ({ reason }) => {
  const { clicks, resetOnStart } = await chrome.storage.local.get(['clicks', 'resetOnStart'])
  const kept = resetOnStart ? 0 : (clicks ?? 0)
  if (kept !== clicks) await chrome.storage.local.set({ clicks: kept })
  console.log('Installed or reloaded:', reason)
  await showBadge(kept)
})

chrome.runtime.onMessage.addListener((message, sender, sendResponse) => {
  if (message.type === 'count') {
    counting = counting.then(addClick)
    counting.then(sendResponse)
    return true // The answer comes later.
  }
  if (message.type === 'hello-from-page') {
    console.log('Content script says hello from', sender.tab?.url ?? 'a page')
    sendResponse({ ok: true })
  }
})
