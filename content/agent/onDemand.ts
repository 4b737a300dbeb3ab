import { AGENT_PAGE_SCRIPT, type AgentPageScript } from '../../messages/agent.ts'
import { locate, scroll, selectOption, typeText } from './actions.ts'
import { snapshot } from './snapshot.ts'

/** Not part of the script that every page gets: the agent brings it along, into a world of its own. */
const script: AgentPageScript = { snapshot, locate, typeText, selectOption, scroll }
Object.assign(globalThis, { [AGENT_PAGE_SCRIPT]: script })
