import type { IncomingMessage, ServerResponse } from 'node:http'
import { isBearerOf } from '../util/bearer.ts'
import { isPrivateAddress } from '../util/privateAddress.ts'
import { isLocalRequest } from './addresses.ts'
import { browserServer } from './browserServer.ts'
import { answerEmpty } from './http.ts'
import { serveMcp, sessionOf } from './mcp.ts'
import { handlePhoneHttp, handlePhoneMcp } from './phone/routes.ts'
import { bridge, panelRuns } from './state.ts'

/** Three credentials, each of which opens only its own routes. `servesLan` opens /mcp to other computers. */
export async function route(
  request: IncomingMessage,
  response: ServerResponse,
  servesLan: boolean,
): Promise<void> {
  const { origin, host, authorization } = request.headers
  const { remoteAddress = '' } = request.socket
  const [path = ''] = (request.url ?? '').split('?')
  const isLocal = isLocalRequest(remoteAddress, host)

  // Only web pages send an origin.
  if (origin || !isPrivateAddress(remoteAddress)) return answerEmpty(response, 403)
  if (path.startsWith('/phone/')) return handlePhoneHttp(request, response, path)
  if (path.startsWith('/phone-mcp/'))
    return isLocal ? handlePhoneMcp(request, response, path) : answerEmpty(response, 403)
  if (!isLocal && !servesLan) return answerEmpty(response, 403)

  const findPanel = () => [...panelRuns].find(([credential]) => isBearerOf(authorization, credential))?.[1]
  const isValid = () => findPanel() !== undefined || isBearerOf(authorization, bridge.token)
  if (!isValid()) return answerEmpty(response, 401)
  if (path !== '/mcp') return answerEmpty(response, 404)
  const caller = { panel: findPanel(), app: sessionOf(request) }
  return serveMcp(browserServer(caller), request, response, isValid)
}
