import { STORE_HOSTS, type StoreButton } from '../../messages/extensions.ts'
import { whenParsed } from '../page/whenParsed.ts'

const ID = 'corvella-ext-add'
/** A page of the store changes its address first and its content afterwards. */
const SETTLES_WITHIN = 300

const TOOLTIP = `Chrome's own "Add to Chrome" button does not work in Corvella. Use this one.`

const STYLE = `
  button {
    all: initial;
    display: flex;
    gap: 12px;
    align-items: center;
    padding: 10px 20px 10px 16px;
    color: #fff;
    font: 500 15px/1.3 system-ui, sans-serif;
    background: #0b57d0;
    border-radius: 999px;
    box-shadow: 0 2px 6px rgb(0 0 0 / 30%), 0 8px 24px rgb(0 0 0 / 25%);
    cursor: pointer;
  }
  button:hover { background: #0842a0; }
  button:focus-visible { outline: 3px solid #a8c7fa; outline-offset: 2px; }
  button:disabled { background: #5c6370; cursor: default; }
  i { width: 10px; height: 10px; background: #00d5ee; border-radius: 50%; }
  small { display: block; font-size: 11px; font-weight: 400; opacity: 0.85; }`

function draw(wanted: StoreButton | null): void {
  document.getElementById(ID)?.remove()
  if (!wanted) return
  const { id, label, isBusy } = wanted
  const host = Object.assign(document.createElement('div'), { id: ID })
  Object.assign(host.style, {
    all: 'initial',
    position: 'fixed',
    right: '24px',
    bottom: '24px',
    zIndex: '2147483647',
  })
  // The page's policy may forbid style elements, and its scripts can't look into a closed tree.
  const root = host.attachShadow({ mode: 'closed' })
  const sheet = new CSSStyleSheet()
  sheet.replaceSync(STYLE)
  root.adoptedStyleSheets = [sheet]

  const button = Object.assign(document.createElement('button'), {
    type: 'button',
    title: TOOLTIP,
    disabled: isBusy,
  })
  const text = document.createElement('span')
  const caption = Object.assign(document.createElement('small'), { textContent: 'Corvella extensions' })
  text.append(label, caption)
  button.append(document.createElement('i'), text)
  button.addEventListener('click', ({ isTrusted }) => {
    if (!isTrusted) return
    button.disabled = true
    text.firstChild!.textContent = 'Preparing...'
    corvellaPage.send('extensions:storeButtonClicked', id)
  })
  root.append(button)
  document.documentElement.append(host)
}

/** The page of an extension in the Chrome Web Store gets a button that installs it here. */
export function offerStoreButton(): void {
  if (!corvellaPage.isTopFrame || !STORE_HOSTS.some(host => host === location.hostname)) return
  const look = () => corvellaPage.send('extensions:storePageShown')
  corvellaPage.on('extensions:storeButton', draw)
  whenParsed(look)
  window.navigation?.addEventListener('currententrychange', () => setTimeout(look, SETTLES_WITHIN))
}
