import { NATIVE_REFUSALS, type NativeRefusalStatus } from '#shared/models/midjourney/action-discovery.ts'
import { ACTION_PROTOCOLS, PROTOCOL_V4 } from '#shared/models/midjourney/image-actions.ts'
import { exact, oneOf } from '#shared/models/protocols/run-v2/core.ts'
import { HTTP } from '#shared/models/protocols/run-v2/error-replies.ts'
import type { RequestBody } from '#shared/models/protocols/run-v2/request-body.ts'
import { assertKnownApp } from '../accounts/sessions.ts'
import { type Answer, json, type ServiceRequest } from '../http/route.ts'
import { discoveryOf } from './actions.ts'
import { checked, errorReply, type RefusalForm, RunRefusal } from './refusals.ts'
import { digestOf, type RunAnswerNeeds } from './run-answers.ts'
import type { Run } from './runs.ts'

// The newest action protocol names its source by one of its pictures, the older ones by the digest of the result.

const askedProtocol = ({ query }: ServiceRequest) => query.get('generationActionProtocol')

/** Only the newest protocol has a form of its own. In it, a run that has expired is one that is not found. */
export const actionRefusal: RefusalForm = (refusal, request) => {
  if ((askedProtocol(request) ?? PROTOCOL_V4) !== PROTOCOL_V4) return errorReply(refusal)
  const status = (refusal.code === 'GENERATION_RUN_EXPIRED' ? 404 : HTTP[refusal.code]) as NativeRefusalStatus
  return json({ ok: false, protocol: PROTOCOL_V4, code: NATIVE_REFUSALS[status] }, status)
}

export function answerActions(needs: RunAnswerNeeds, request: ServiceRequest, findRun: () => Run<RequestBody>): Answer {
  const protocol = checked(() => oneOf(askedProtocol(request), ACTION_PROTOCOLS))
  const names = protocol === PROTOCOL_V4 ? ['assetId', 'sha256'] : ['resultDigest']
  const query = checked(() => exact(Object.fromEntries(request.query), ['appId', 'generationActionProtocol', ...names]))
  assertKnownApp(query.appId)
  const run = findRun()
  if (protocol !== PROTOCOL_V4) {
    if (query.resultDigest !== digestOf(needs, run)) throw new RunRefusal('MJ_ACTION_DISCOVERY_STALE')
  } else if (run.status === 'succeeded') {
    const assetId = run.assetIds.find((each) => each === query.assetId)
    if (assetId === undefined) throw new RunRefusal('GENERATION_RUN_NOT_FOUND')
    if (needs.assets.byId(assetId)!.sha256 !== query.sha256) throw new RunRefusal('MJ_ACTION_DISCOVERY_STALE')
  }
  return json(discoveryOf(needs, run, protocol))
}
