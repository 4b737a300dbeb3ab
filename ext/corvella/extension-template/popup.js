const element = id => document.getElementById(id)

async function showTab() {
  try {
    const [tab] = await chrome.tabs.query({ active: true, currentWindow: true })
    element('title').textContent = tab?.title ?? 'No tab'
    element('address').textContent = tab?.url ?? ''
  } catch (error) {
    element('title').textContent = `Could not read the tab: ${error.message}`
  }
}

async function showClicks() {
  const { clicks = 0 } = await chrome.storage.local.get('clicks')
  element('clicks').textContent = clicks
}

element('count').addEventListener('click', async () => {
  const { clicks } = await chrome.runtime.sendMessage({ type: 'count' })
  element('clicks').textContent = clicks
})
element('options').addEventListener('click', () => chrome.runtime.openOptionsPage())

showTab()
showClicks()
