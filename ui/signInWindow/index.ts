import { SIGN_IN_BAR_HEIGHT, type SignInWindowStart } from '../../messages/windows/signInWindow.ts'
import { colorBorder } from '../util/border.ts'
import { ipc, startRecord } from '../util/ipc.ts'

/** The frame around a service's sign-in page. The main process puts the page in. */

const { title, hasBar, isDark } = startRecord as unknown as SignInWindowStart
const bar = document.getElementById('bar')!

document.body.classList.toggle('dark-mode', isDark)
colorBorder()
bar.hidden = !hasBar
bar.style.height = `${SIGN_IN_BAR_HEIGHT}px`
document.getElementById('title')!.textContent = title
document.getElementById('close-button')!.addEventListener('click', () => ipc.send('closeSignInWindow'))
