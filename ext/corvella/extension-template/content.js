// Runs in every page that "matches" in manifest.json names. Put your own site there.

const GREETING_ID = 'my-extension-greeting'

if (!document.getElementById(GREETING_ID)) {
  const greeting = document.createElement('div')
  greeting.id = GREETING_ID
  greeting.textContent = 'Hello from your extension'
  Object.assign(greeting.style, {
    position: 'fixed',
    left: '16px',
    bottom: '16px',
    zIndex: '2147483647',
    padding: '8px 16px',
    color: '#fff',
    font: '14px system-ui, sans-serif',
    background: '#1b2a4a',
    borderRadius: '999px',
    cursor: 'pointer',
  })
  greeting.addEventListener('click', () => greeting.remove())
  document.documentElement.append(greeting)

  chrome.runtime.sendMessage({ type: 'hello-from-page' })
}
