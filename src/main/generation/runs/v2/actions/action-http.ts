/*
 * Asks the cloud which follow-up actions a Midjourney picture offers and checks that the answer
 * concerns that very picture. read starts from a known origin, while fromStoredAsset starts from a
 * saved asset and builds its origin from the answer. With PROTOCOL_V4 the question is put by
 * asset; otherwise the protocol is negotiated first and the question is put by result digest. The
 * account is checked around the requests, so an answer is not used once that check stops passing.
 */
import type { MediaAsset } from '#shared/canvas/types.ts'
import {
  type AvailableDiscovery,
  type MjActionDiscovery,
  type MjSource,
  NATIVE_REFUSALS,
  type NativeRefusalStatus,
} from '#shared/models/midjourney/action-discovery.ts'
import {
  type MjActionOrigin,
  type MjSourceOutput,
  ORIGIN_KEYS,
  SOURCE_SCHEMA,
} from '#shared/models/midjourney/action-draft.ts'
import {
  type ActionProtocol,
  isCandidateOnlyActionProtocol,
  PROTOCOL as DEFAULT_PROTOCOL,
  PROTOCOL_V4,
} from '#shared/models/midjourney/image-actions.ts'
import { clone, exact, fail, id, integer, oneOf, PROTOCOL, sha, utc } from '#shared/models/protocols/run-v2/core.ts'
import { RUN_ROOT } from '#shared/models/protocols/run-v2/replies.ts'
import { withQuery } from '#main/account/cloud/cloud-request.ts'
import type { AccountAccess } from '#main/account/cloud/model-http/model-account.ts'
import { assertAsset } from '#main/generation/records/references/media-origin.ts'
import { type ActionReply, createActionRequests } from './action-requests.ts'
import { cleanDiscovery, MAX_DISCOVERY_BYTES } from './discovery.ts'
import { actionProtocol } from './source-snapshot.ts'

// Asks which follow-up actions a result offers. It only reads: no task, no poll claim, no cache and no retry.

const MAX_CATALOG_BYTES = 8_388_608
const MAX_STATUS_BYTES = 131_072
/**
 * What a status reply must show, value for value, before its result digest is used.
 */
const READY_IMAGE = { protocol: PROTOCOL, state: 'succeeded', outputKind: 'image', resultReady: true }

/**
 * Translates a refusal into the failure code this program reports; refuseNative uses it after
 * checking that the body fits the status.
 */
const REASON_OF_REFUSAL: Readonly<Record<NativeRefusalStatus, string>> = {
  400: 'ACTION_NOT_OPEN',
  401: 'ACCOUNT',
  403: 'ACTION_ACCESS_DENIED',
  404: 'ACTION_SOURCE_NOT_FOUND',
  409: 'ACTION_SOURCE_CHANGED',
  429: 'ACTION_RATE_LIMITED',
  503: 'ACTION_HTTP_RESPONSE',
}

export interface MjActionHttpOptions extends AccountAccess {
  readonly now?: () => number
  readonly protocol?: ActionProtocol
}

/**
 * An origin accompanies an available discovery from fromStoredAsset; without one there is no
 * verified output to describe.
 */
export type AssetDiscovery =
  | { readonly discovery: AvailableDiscovery; readonly origin: MjActionOrigin }
  | { readonly discovery: MjActionDiscovery; readonly origin: null }

export interface MjActionHttp {
  readonly read: (origin: MjActionOrigin, signal?: AbortSignal) => Promise<MjActionDiscovery>
  readonly fromStoredAsset: (asset: Partial<MediaAsset>, signal?: AbortSignal) => Promise<AssetDiscovery>
}

/** A picture of a task, as a media origin or an action's source record names it. */
type Picture = Pick<MjActionOrigin, 'appId' | 'taskId' | 'assetId' | 'sha256'> & Partial<MjSource>

const sourceChanged = () => fail('ACTION_SOURCE_CHANGED')
/**
 * Both signs are needed: a 200 whose body does not say ok is a failure.
 */
const isSuccess = ({ status, body }: ActionReply) => status === 200 && body.ok === true
const taskPath = (taskId: string) => `${RUN_ROOT}/tasks/${encodeURIComponent(taskId)}`

/**
 * Checks the shape of an origin and each identity and digest in it, for origins handed in as well
 * as those built here.
 */
export function cleanOrigin(value: unknown): MjActionOrigin {
  const origin = exact(clone(value), ORIGIN_KEYS)
  if (origin.schema !== SOURCE_SCHEMA) fail('ACTION_SOURCE')
  for (const identity of [origin.appId, origin.taskId, origin.assetId]) id(identity)
  for (const digest of [origin.accountDigest, origin.resultDigest, origin.sha256]) sha(digest)
  // A grid is a single picture, so its index must be 0; a candidate may have 0 to 3. A grid with
  // index 1 is refused.
  integer(origin.index, 0, oneOf(origin.role, ['grid', 'candidate']) === 'grid' ? 0 : 3)
  return origin as MjActionOrigin
}

/** Role and index come from the verified snapshot, never from a file name or a place in a list. */
function outputOf({ sourceSnapshot }: AvailableDiscovery, { assetId, sha256 }: Picture): MjSourceOutput {
  // Asset id and digest must both match, so the same id with other bytes counts as a changed
  // source.
  const output = sourceSnapshot.outputs.find((each) => each.assetId === assetId && each.sha256 === sha256)
  return output ?? sourceChanged()
}

function refuseNative({ status, body }: ActionReply): never {
  // Makes the cast below hold. A 500, or a 200 whose body is not ok, stops here as
  // ACTION_HTTP_RESPONSE.
  if (!Object.hasOwn(NATIVE_REFUSALS, status)) fail('ACTION_HTTP_RESPONSE')
  const known = status as NativeRefusalStatus
  const { ok, protocol, code } = exact(body, ['ok', 'protocol', 'code'])
  // The specific reason is given when the body carries the code that belongs to its status: a 404
  // with the matching code becomes ACTION_SOURCE_NOT_FOUND, and with another code
  // ACTION_HTTP_RESPONSE.
  const isRefusal = ok === false && protocol === PROTOCOL_V4 && code === NATIVE_REFUSALS[known]
  return fail(isRefusal ? REASON_OF_REFUSAL[known] : 'ACTION_HTTP_RESPONSE')
}

/**
 * Account and protocol are fixed here for the life of the object; a different account or protocol
 * needs a new one.
 */
export function createMjActionHttp(options: MjActionHttpOptions): MjActionHttp {
  const { expectedAccountDigest: accountDigest, now = Date.now } = options
  const protocol = actionProtocol(options.protocol ?? DEFAULT_PROTOCOL)
  const isNative = protocol === PROTOCOL_V4
  const { get, checkAccount } = createActionRequests(options)

  const askActions = (taskId: string, query: Record<string, string>, signal?: AbortSignal) =>
    get(withQuery(`${taskPath(taskId)}/mj-actions`, query), MAX_DISCOVERY_BYTES, signal)

  async function negotiate(appId: string, signal?: AbortSignal): Promise<void> {
    await checkAccount(appId)
    const query = { appId, generationRunProtocol: PROTOCOL, generationActionProtocol: protocol }
    const reply = await get(withQuery('/client/model-catalog', query), MAX_CATALOG_BYTES, signal)
    // The catalogue must name the requested protocol in its reply. Its models are not used here.
    if (!isSuccess(reply) || reply.body.generationActionProtocol !== protocol) fail('ACTION_NOT_OPEN')
    // The account may change while the request is under way, so it is checked again before the
    // next step builds on the reply.
    await checkAccount(appId)
  }

  // The digest goes into the question and is also required of the answer, which ties the discovery
  // to this one result.
  async function discoverByResult(appId: string, { taskId, resultDigest }: MjSource, signal?: AbortSignal) {
    await negotiate(appId, signal)
    const reply = await askActions(taskId, { appId, resultDigest, generationActionProtocol: protocol }, signal)
    if (!isSuccess(reply)) fail('ACTION_SOURCE_UNAVAILABLE')
    const discovery = cleanDiscovery(reply.body, { protocol, appId, source: { taskId, resultDigest }, now: now() })
    await checkAccount(appId)
    return discovery
  }

  // Needs no digest beforehand: the picture identifies the result, and the digest is learned from
  // the answer.
  async function discoverByAsset(picture: Picture, signal?: AbortSignal): Promise<MjActionDiscovery> {
    const { appId, taskId, assetId, sha256, resultDigest } = picture
    await checkAccount(appId)
    const reply = await askActions(taskId, { appId, generationActionProtocol: protocol, assetId, sha256 }, signal)
    if (!isSuccess(reply)) refuseNative(reply)
    const discovery = cleanDiscovery(reply.body, { protocol, appId, now: now() })
    await checkAccount(appId)
    // Comes before the availability check, so an answer about another task is refused even when it
    // offers nothing.
    if (discovery.source.taskId !== taskId) sourceChanged()
    if (discovery.availability !== 'available') return discovery
    // A picture may come without a digest, and then there is nothing to compare. An origin given
    // to read has one, and it must still be the current digest.
    if (resultDigest !== undefined && resultDigest !== discovery.source.resultDigest) sourceChanged()
    // Called for its refusal: the discovery must list the picture that was asked about.
    outputOf(discovery, picture)
    return discovery
  }

  // A stored picture names its task, whereas the question by result needs a digest. This reads the
  // task's status for it and refuses a task that is not a finished image result.
  async function locateResult({ appId, taskId }: Picture, signal?: AbortSignal): Promise<MjSource> {
    const reply = await get(withQuery(taskPath(taskId), { appId }), MAX_STATUS_BYTES, signal)
    const isReady = Object.entries({ ...READY_IMAGE, taskId }).every(([key, value]) => reply.body[key] === value)
    if (!isSuccess(reply) || !isReady) fail('ACTION_SOURCE_UNAVAILABLE')
    const resultDigest = sha(reply.body.resultDigest)
    // Checks the form of the expiry time; the value itself is not used.
    utc(reply.body.resultExpiresAt)
    return { taskId, resultDigest }
  }

  const read: MjActionHttp['read'] = async (value, signal) => {
    const origin = cleanOrigin(value)
    // Compared before a request is made, so an origin of another account causes no traffic.
    if (origin.accountDigest !== accountDigest) fail('ACCOUNT')
    if (isNative) return discoverByAsset(origin, signal)
    const discovery = await discoverByResult(origin.appId, origin, signal)
    if (discovery.availability !== 'available') return discovery
    const { role, index } = outputOf(discovery, origin)
    // The picture was found by id and digest; its place must agree as well, or the origin
    // describes a position the snapshot does not confirm.
    return role === origin.role && index === origin.index ? discovery : sourceChanged()
  }

  const fromStoredAsset: MjActionHttp['fromStoredAsset'] = async (asset, signal) => {
    // Refused before a request is made, since a candidate-only protocol cannot act on the grid as
    // a whole.
    if (isCandidateOnlyActionProtocol(protocol) && asset.semanticRole === 'mj-grid') fail('ACTION_CANDIDATE_REQUIRED')
    const picture = assertAsset(asset.cloudMediaOriginJson, asset, { accountDigest })
    if (picture.kind !== 'image') fail('ACTION_SOURCE')
    const { appId } = picture
    await checkAccount(appId)
    const discovery = isNative
      ? await discoverByAsset(picture, signal)
      : await discoverByResult(appId, await locateResult(picture, signal), signal)
    if (discovery.availability !== 'available') return { discovery, origin: null }
    // Task and digest come from the discovery, and role, index and asset from its matching output.
    // cleanOrigin then checks the assembled record like one handed in from outside.
    const origin = { schema: SOURCE_SCHEMA, accountDigest, appId, ...discovery.source, ...outputOf(discovery, picture) }
    return { discovery, origin: cleanOrigin(origin) }
  }

  return Object.freeze({ read, fromStoredAsset })
}
