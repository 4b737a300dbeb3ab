const element = id => document.getElementById(id)

async function show() {
  const { clicks = 0, resetOnStart = false } = await chrome.storage.local.get(['clicks', 'resetOnStart'])
  element('clicks').textContent = clicks
  element('resetOnStart').checked = resetOnStart
}

element('resetOnStart').addEventListener('change', async ({ target }) => {
  await chrome.storage.local.set({ resetOnStart: target.checked })
  element('status').textContent = 'Saved.'
})

element('reset').addEventListener('click', async () => {
  await chrome.storage.local.set({ clicks: 0 })
  await chrome.action.setBadgeText({ text: '' })
  element('clicks').textContent = 0
})

// The popup counts on while this page is open.
chrome.storage.onChanged.addListener(({ clicks }, area) => {
  if (area === 'local' && clicks) element('clicks').textContent = clicks.newValue ?? 0
})

show()
