/*
 * Validates a discovery and ties a run request to one of its offers. cleanDiscovery checks the
 * envelope, then branches into checkAvailable or checkUnavailable. bindRequest runs it again on
 * what it is given, finds the offer for the request's context and compares the terms;
 * prepareAction binds first and then prepares the request from the bound profile. ACTION_DISCOVERY
 * marks a malformed or outdated discovery, ACTION_UNAVAILABLE a missing offer, and ACTION_CHANGED
 * terms that no longer match.
 */
import { utf8Length } from '#primitives'
import {
  type AvailableDiscovery,
  type MjActionDescriptor,
  type MjActionDiscovery,
  type MjSource,
  NATIVE_UNAVAILABLE,
  revision,
  UNAVAILABLE,
  type UnavailableDiscovery,
} from '#shared/models/midjourney/action-discovery.ts'
import {
  type ActionProtocol,
  ACTIONS,
  assertContext,
  isActionProtocol,
  type MjActionContext,
  PROTOCOL_V4,
} from '#shared/models/midjourney/image-actions.ts'
import { canonical, clone, exact, fail, id, oneOf, points, sha, utc } from '#shared/models/protocols/run-v2/core.ts'
import { namesProfile, type RequestBody } from '#shared/models/protocols/run-v2/request-body.ts'
import { type PreparedRequest, prepareRequest, sameJson } from '#main/generation/records/run-v2/request.ts'
import { capabilityFor, descriptor } from './descriptor.ts'
import { cleanSourceSnapshot } from './source-snapshot.ts'

// A discovery proves neither payment nor execution: it names what may be asked for, and the service checks again.

export const MAX_DISCOVERY_BYTES = 262_144

const KEYS = [
  'ok',
  'protocol',
  'appId',
  'source',
  'availability',
  'reasonCode',
  'observedAt',
  'expiresAt',
  'revision',
  'sourceSnapshot',
  'actions',
] as const

/** Each is compared only when it is given. */
export interface DiscoveryExpectations {
  readonly protocol?: ActionProtocol
  readonly appId?: string
  readonly source?: MjSource
  /**
   * Compared with the parsed expiry, so it is a time on the same scale as utc returns.
   */
  readonly now?: number
}

export interface BoundAction {
  readonly discovery: AvailableDiscovery
  readonly descriptor: MjActionDescriptor
}

const badDiscovery = () => fail('ACTION_DISCOVERY')

export const isSameSource = (a: MjSource, b: MjSource): boolean =>
  a.taskId === b.taskId && a.resultDigest === b.resultDigest

function checkUnavailable(discovery: UnavailableDiscovery): void {
  // The allowed reasons depend on the protocol, so a reason from the v4 list can be refused under
  // an older protocol.
  oneOf(discovery.reasonCode, discovery.protocol === PROTOCOL_V4 ? NATIVE_UNAVAILABLE : UNAVAILABLE)
  const offered = [discovery.expiresAt, discovery.revision, discovery.sourceSnapshot]
  if (offered.some((member) => member !== null) || discovery.actions.length > 0) badDiscovery()
}

/**
 * Without a time, -Infinity drops out of Math.max and the expiry is measured against observedAt
 * alone.
 */
function checkAvailable(discovery: AvailableDiscovery, now = -Infinity): void {
  const { protocol, actions } = discovery
  const snapshot = cleanSourceSnapshot(discovery.sourceSnapshot, protocol)
  const hasActions = actions.length >= 1 && actions.length <= ACTIONS.length
  if (!isSameSource(snapshot, discovery.source) || discovery.reasonCode !== null || !hasActions) badDiscovery()
  const expiry = utc(discovery.expiresAt)
  const latest = utc(snapshot.actionExpiresAt ?? snapshot.resultExpiresAt)
  // The lower bound is exclusive and the upper inclusive. Observed at 0 with the action ending at
  // 600, an expiry of 600 passes, while 0 and 601 fail; an expiry of 60 also fails once now
  // reaches 60.
  if (expiry <= Math.max(utc(discovery.observedAt), now) || expiry > latest) badDiscovery()
  let previous = -1
  for (const offer of actions) {
    const place = ACTIONS.indexOf(descriptor(offer, snapshot, protocol).action)
    // Places in ACTIONS must rise strictly, so an action occurs at most once and offerFor can take
    // the first match.
    previous = place > previous ? place : badDiscovery()
  }
  // Compared last, when the members that the revision is computed from have been checked.
  if (discovery.revision !== revision(discovery)) badDiscovery()
}

export function cleanDiscovery(value: unknown, expected: DiscoveryExpectations = {}): MjActionDiscovery {
  const copy = clone(value)
  if (utf8Length(canonical(copy)) > MAX_DISCOVERY_BYTES) badDiscovery()
  const reply = exact(copy, KEYS)
  id(reply.appId)
  const source = exact(reply.source, ['taskId', 'resultDigest'])
  id(source.taskId)
  const mayLackResult = reply.protocol === PROTOCOL_V4 && reply.availability === 'unavailable'
  // A null digest skips the check just for an unavailable v4 source. A digest that is present is
  // still checked there.
  if (!mayLackResult || source.resultDigest !== null) sha(source.resultDigest)
  // A missing expectation is replaced by the reply's own value, which then equals itself and
  // passes.
  const isExpected = (key: 'protocol' | 'appId' | 'source') => sameJson(expected[key] ?? reply[key], reply[key])
  if (reply.ok !== true || !isActionProtocol(reply.protocol)) badDiscovery()
  if (!isExpected('protocol') || !isExpected('appId') || !isExpected('source')) badDiscovery()
  utc(reply.observedAt)
  oneOf(reply.availability, ['available', 'unavailable'])
  if (!Array.isArray(reply.actions)) badDiscovery()
  const discovery = reply as MjActionDiscovery
  if (discovery.availability === 'available') checkAvailable(discovery, expected.now)
  else checkUnavailable(discovery)
  return discovery
}

/** The descriptor that offers an action with this prompt mode from this source. */
export function offerFor(
  { actions }: AvailableDiscovery,
  { action, promptMode, source }: Pick<MjActionContext, 'action' | 'promptMode' | 'source'>,
): MjActionDescriptor {
  const offer = actions.find((each) => each.action === action)
  // A missing offer yields undefined, which differs from the source's role, so this one comparison
  // also covers an action that is not offered.
  if (offer?.sourceRole !== source.role || !offer.promptModes.includes(promptMode)) return fail('ACTION_UNAVAILABLE')
  // A grid or batch source has no candidate to look up; its index is not compared.
  const isListed = source.role !== 'candidate' || offer.candidateIndexes.some((each) => each === source.candidateIndex)
  return isListed ? offer : fail('ACTION_UNAVAILABLE')
}

export function bindRequest(body: RequestBody, value: unknown, now?: number): BoundAction {
  const { actionContext: context } = body
  // A body without a context gives no protocol to compare, so that expectation is skipped here.
  // assertContext must then run before context.source is read.
  const discovery = cleanDiscovery(value, { appId: body.appId, protocol: context?.protocol, now })
  if (discovery.availability !== 'available') return fail('ACTION_UNAVAILABLE')
  assertContext(context)
  const isOfDiscovery =
    isSameSource(context.source, discovery.source) && context.discoveryRevision === discovery.revision
  if (!isOfDiscovery) fail('ACTION_CHANGED')
  const offer = offerFor(discovery, context)
  // The budget may be lower than the offer's limit but not higher: against 1.5 points, 1.5 passes
  // and 1.500001 fails. The parameters must equal the inherited ones, so a run cannot alter them.
  const keepsTerms =
    namesProfile(body, offer.profile) &&
    body.capabilityRevision === offer.profile.capabilityRevision &&
    sameJson(body.input.parameters, offer.inheritedParameters) &&
    points(body.budget.maxUserChargePoints) <= points(offer.feeBound.userChargeLimitPoints)
  return keepsTerms ? { discovery, descriptor: offer } : fail('ACTION_CHANGED')
}

export function prepareAction(body: RequestBody, discovery: unknown, now?: number): PreparedRequest {
  const { profile } = bindRequest(body, discovery, now).descriptor
  const { modelId, specId, id: profileId, selection } = profile
  // The names come from the bound profile and not from the body, which has already been found to
  // agree with it.
  const naming = { appId: body.appId, modelId, specId, profileId, selection }
  return prepareRequest(body, { ...naming, capability: capabilityFor(profile) })
}
