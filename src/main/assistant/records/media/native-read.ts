/*
 * Builds and verifies the chain from a tool call that reads a canvas node to the media source
 * given to the model. makeReceipt joins the proof of the call with the capture and the asset, and
 * makeSource wraps that receipt, as canonical text, in a source record. The clean functions
 * recompute digests and ids, so builders and readers share one set of rules. assertOrigin then
 * holds a source against the run's journals, while describe and outcome derive what is shown and
 * told from the stored receipt.
 */
import { TOOL_SOURCE_SCHEMA, type ToolSource } from '#shared/assistant/formats/tool-source.ts'
import { publicText } from '#shared/assistant/formats/public-data.ts'
import { isAssistantReceiptTargetId } from '#shared/canvas/assistant/receipt-targets.ts'
import type { MediaKind } from '#shared/canvas/types.ts'
import { canonicalJson, digest, snapshotExact } from '#shared/kit/canonical-json.ts'
import { HEX64_PATTERN, matches } from '#shared/kit/records.ts'
import { runScope } from '#shared/kit/runtime-scopes.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { isMimeTypeOf } from '#main/media/inputs/media-metadata.ts'
import { isHarnessRun } from '../harness/owned-run.ts'
import { replayHarnessJournal } from '../journal/replay.ts'
import { harnessModelCallId } from '../model/call-identity.ts'
import { harnessRegistryPolicy } from '../registry/revisions.ts'
import type { DerivedRunState } from '../runs/types.ts'
import { harnessIdentifier } from '../tools/clean.ts'
import type { HarnessToolOutcome } from '../tools/types.ts'
import { MAX_MEDIA_SOURCE_BYTES, type ToolMediaSource } from './types.ts'

// A tool may hand the model the original of a node. The receipt says which node, when it was seen and what was read.

export const READ_SCHEMA = 'main-native-media-read-v1'
export const SOURCE_SCHEMA = 'main-tool-media-source-v1'
/**
 * Measured in UTF-8 bytes on the serialized receipt, so a title in a script of several bytes per
 * character uses up more of it.
 */
export const MAX_RECEIPT_BYTES = 6_144

export interface ReadAsset {
  readonly type: MediaKind
  readonly mimeType: string
  readonly sha256: string
  readonly sizeBytes: number
}

export interface NativeReadReceipt {
  readonly schema: typeof READ_SCHEMA
  readonly source: ToolSource
  readonly node: {
    readonly nodeId: string
    readonly nodeRef: string
    readonly kind: MediaKind | 'material'
    readonly title: string
    readonly nodeDigest: string
  }
  readonly capture: {
    readonly captureId: string
    readonly readAt: number
    readonly querySourceDigest: string
    readonly userInteractionRevision: number | null
  }
  readonly asset: ReadAsset
  readonly receiptRef: string
}

/** What a capture of the canvas says of the read node. */
export interface ReadCapture {
  readonly nodes: readonly {
    readonly privateId: string
    readonly descriptor: { readonly kind: string; readonly title: string; readonly nodeDigest: string }
  }[]
  readonly inventory: { readonly scope: unknown; readonly captureId: string; readonly readAt: number }
  readonly querySourceDigest: string
  readonly userInteractionRevision?: number | null
}

function fail(): never {
  throw new Error('HARNESS_NATIVE_MEDIA_READ_UNCONFIRMED')
}
const demand = (holds: unknown): void => (holds ? undefined : fail())
const same = (a: unknown, b: unknown): boolean => canonicalJson(a) === canonicalJson(b)
const isHash = (value: unknown): boolean => matches(value, HEX64_PATTERN)
const isCount = (value: unknown, min: number): boolean => Number.isSafeInteger(value) && (value as number) >= min

const MAX_TITLE = 120
/**
 * Spreading a string splits it by code points, so the cut never halves a surrogate pair: 121 emoji
 * become 120 whole ones, not 60.
 */
const cut = (text: string): string => [...text].slice(0, MAX_TITLE).join('')

/** A mask may be longer than what it hides, so the title is cut again: made of itself, it stays the same. */
export const publicTitle = (title: string): string =>
  cut(publicText(cut(title), MAX_TITLE).replace(/\b[A-Za-z]:\/[^\s"'<>]*/g, '[本地路径已隐藏]'))

const SOURCE_KEYS = [
  'schema',
  'scope',
  'localTurnId',
  'toolCallId',
  'modelToolCallId',
  'toolName',
  'arguments',
  'goalRevision',
  'registryRevision',
  'requestDigest',
  'completionDigest',
  'resultEventDigest',
  'sourceDigest',
] as const

/** The proof of a tool call, whatever the tool. */
export function assertToolSource(value: unknown): ToolSource {
  const source = snapshotExact(value, SOURCE_KEYS) as unknown as ToolSource
  const { sourceDigest, ...body } = source
  runScope(source.scope)
  for (const id of [source.localTurnId, source.toolCallId, source.modelToolCallId]) harnessIdentifier(id)
  const { requestDigest, completionDigest, resultEventDigest } = source
  // The digest covers every field except itself, so a change to the arguments, the scope or a
  // revision no longer matches sourceDigest.
  const isSource =
    source.schema === TOOL_SOURCE_SCHEMA &&
    isCount(source.goalRevision, 1) &&
    [requestDigest, completionDigest, resultEventDigest].every(isHash) &&
    sourceDigest === digest(TOOL_SOURCE_SCHEMA, body)
  return isSource ? source : fail()
}

function assertNativeSource(value: unknown): ToolSource {
  const source = assertToolSource(value)
  const args = snapshotExact(source.arguments, ['nodeRef', 'media'])
  // Only a canvas_read_node call that asked for native media counts, and the registry revision
  // recorded with the call must permit such reads.
  const isNative =
    source.toolName === 'canvas_read_node' &&
    args.media === 'native' &&
    matches(args.nodeRef, /^node-[0-9a-f]{64}$/) &&
    harnessRegistryPolicy(source.registryRevision).nativeMediaReads === true
  return isNative ? source : fail()
}

export function cleanReceipt(value: unknown): NativeReadReceipt {
  const receipt = snapshotExact(value, [
    'schema',
    'source',
    'node',
    'capture',
    'asset',
    'receiptRef',
  ]) as unknown as NativeReadReceipt
  const source = assertNativeSource(receipt.source)
  const node = snapshotExact(receipt.node, ['nodeId', 'nodeRef', 'kind', 'title', 'nodeDigest'])
  const capture = snapshotExact(receipt.capture, [
    'captureId',
    'readAt',
    'querySourceDigest',
    'userInteractionRevision',
  ])
  const asset = snapshotExact(receipt.asset, ['type', 'mimeType', 'sha256', 'sizeBytes'])
  const { receiptRef, ...body } = receipt
  // A material node may hold any of the media types, but otherwise node and asset must agree: an
  // image node with a video asset is refused. The title must already be in its public form, which
  // is why publicTitle has to leave its own result unchanged.
  const isNode =
    isAssistantReceiptTargetId(node.nodeId) &&
    node.nodeRef === source.arguments.nodeRef &&
    (node.kind === 'material' || node.kind === asset.type) &&
    typeof node.title === 'string' &&
    publicTitle(node.title) === node.title &&
    isHash(node.nodeDigest)
  // Null means that the capture gave no revision; 0 is a real revision and is kept apart from it.
  const { userInteractionRevision } = capture
  const isCapture =
    matches(capture.captureId, /^[A-Za-z0-9._:-]{1,180}$/) &&
    isCount(capture.readAt, 1) &&
    isHash(capture.querySourceDigest) &&
    (userInteractionRevision === null || isCount(userInteractionRevision, 0))
  const isAsset =
    isOneOf(asset.type, ['image', 'video', 'audio']) &&
    isMimeTypeOf(asset.type, asset.mimeType) &&
    isHash(asset.sha256) &&
    isCount(asset.sizeBytes, 1) &&
    (asset.sizeBytes as number) <= MAX_MEDIA_SOURCE_BYTES
  demand(receipt.schema === READ_SCHEMA && isNode && isCapture && isAsset)
  // The reference is a digest of all the other fields, so two readings that differ in readAt alone
  // have different references. makeReceipt must digest the same body, or its own result is refused
  // here.
  return receiptRef === `native-read-${digest(READ_SCHEMA, body)}` ? receipt : fail()
}

export function makeReceipt({
  source,
  capture,
  nodeId,
  asset,
}: {
  readonly source: ToolSource
  readonly capture: ReadCapture
  readonly nodeId: string
  readonly asset: ReadAsset
}): NativeReadReceipt {
  // The default turns a missing revision into null, because the receipt has a fixed set of keys
  // and cleanReceipt accepts null or a count, not undefined.
  const { inventory, querySourceDigest, userInteractionRevision = null } = capture
  const seen = capture.nodes.find(({ privateId }) => privateId === nodeId)
  // The node must appear in this very capture, and the capture must be of the scope in which the
  // call was made; otherwise the receipt would join facts from two places.
  if (!seen || !same(inventory.scope, source.scope)) return fail()
  const { kind, title, nodeDigest } = seen.descriptor
  const { captureId, readAt } = inventory
  const body = {
    schema: READ_SCHEMA,
    source,
    node: { nodeId, nodeRef: source.arguments.nodeRef, kind, title: publicTitle(title), nodeDigest },
    capture: { captureId, readAt, querySourceDigest, userInteractionRevision },
    asset,
  }
  return cleanReceipt({ ...body, receiptRef: `native-read-${digest(READ_SCHEMA, body)}` })
}

/** One call reads one medium: a second reading has the same id, and is refused where it differs. */
export function toolSourceId(runDigest: string, origin: ToolMediaSource['origin'], schema = SOURCE_SCHEMA): string {
  // The receipt reference is left out of the id because it changes with each reading. Reading
  // again for the same call at another time thus gives the same sourceId with a different
  // readReceiptRef, and the conflict can be noticed.
  const { readReceiptRef: _, ...place } = origin
  return `media-source-${digest(schema, { runDigest, origin: place }).slice(0, 56)}`
}

export function makeSource(runDigest: string, receipt: NativeReadReceipt): ToolMediaSource {
  const { source, asset, receiptRef } = cleanReceipt(receipt)
  const { localTurnId, toolCallId, sourceDigest, goalRevision } = source
  const origin = { kind: 'tool', localTurnId, toolCallId, sourceDigest, readReceiptRef: receiptRef } as const
  // The new record goes through the same checks as a stored one, so a receipt whose text exceeds
  // MAX_RECEIPT_BYTES already fails here.
  return cleanSource({
    schema: SOURCE_SCHEMA,
    sourceId: toolSourceId(runDigest, origin),
    runDigest,
    goalRevision,
    origin,
    ...asset,
    readReceiptJson: canonicalJson(receipt),
  })
}

export const TOOL_SOURCE_KEYS = [
  'schema',
  'sourceId',
  'runDigest',
  'goalRevision',
  'origin',
  'type',
  'mimeType',
  'sha256',
  'sizeBytes',
  'readReceiptJson',
] as const

export const receiptOf = ({ readReceiptJson }: ToolMediaSource): NativeReadReceipt =>
  cleanReceipt(JSON.parse(readReceiptJson))

/** A source is what its receipt makes of it, and nothing else. */
export function cleanSource(value: unknown): ToolMediaSource {
  const source = snapshotExact(value, TOOL_SOURCE_KEYS) as unknown as ToolMediaSource
  const { runDigest, readReceiptJson, origin, type, mimeType, sha256, sizeBytes } = source
  // The size is tested before receiptOf parses the text, so an oversized receipt is refused
  // unparsed.
  const isText = typeof readReceiptJson === 'string' && Buffer.byteLength(readReceiptJson) <= MAX_RECEIPT_BYTES
  const receipt = isText ? receiptOf(source) : fail()
  const { localTurnId, toolCallId, sourceDigest, goalRevision } = receipt.source
  const expected = { kind: 'tool', localTurnId, toolCallId, sourceDigest, readReceiptRef: receipt.receiptRef }
  // The origin, goal revision and asset fields repeat what the receipt holds and must equal it.
  // The text must also be the canonical form of the receipt, so one receipt has one accepted
  // spelling.
  const isConsistent =
    source.schema === SOURCE_SCHEMA &&
    isHash(runDigest) &&
    same(origin, expected) &&
    source.sourceId === toolSourceId(runDigest, origin) &&
    source.goalRevision === goalRevision &&
    readReceiptJson === canonicalJson(receipt) &&
    same({ type, mimeType, sha256, sizeBytes }, receipt.asset)
  return isConsistent ? source : fail()
}

/** Whether the run's own journals bear out that the model asked for this call, and that it may still be made. */
export function assertCallOrigin(
  state: DerivedRunState,
  source: ToolSource,
  runDigest: string,
  active: boolean,
  refuse: () => never = fail,
): void {
  const { record, harness, modelTurns } = state
  if (!isHarnessRun(state) || !harness) return refuse()
  // Two records are consulted: modelTurns for what the model returned, and the replayed harness
  // journal for what the harness took over from it. The call must be found in both.
  const kernel = replayHarnessJournal(harness, record.scope.runId)
  const { localTurnId, toolCallId, modelToolCallId, toolName: name, arguments: args } = source
  const turn = modelTurns?.turns.find(({ request }) => request.localTurnId === localTurnId)
  const asked = turn?.completed?.calls.find(({ id }) => id === modelToolCallId)
  const journaled = kernel.turns
    .find(({ id }) => id === localTurnId)
    ?.response?.toolCalls.find(({ id }) => id === toolCallId)
  // The two records know the call by different ids, modelToolCallId and toolCallId;
  // harnessModelCallId ties them together. Name and arguments must then match the source on both
  // sides, so a genuine id cannot carry altered arguments.
  const isBorneOut =
    record.runDigest === runDigest &&
    same(source.scope, record.scope) &&
    turn?.completed &&
    turn.request.runDigest === runDigest &&
    turn.request.requestDigest === source.requestDigest &&
    turn.resultEventDigest === source.resultEventDigest &&
    turn.completed.status.completionDigest === source.completionDigest &&
    turn.request.goalRevision === source.goalRevision &&
    turn.request.registryRevision === source.registryRevision &&
    asked &&
    journaled &&
    toolCallId === harnessModelCallId(localTurnId, modelToolCallId) &&
    same([asked.name, asked.args], [name, args]) &&
    same([journaled.name, journaled.args], [name, args])
  if (!isBorneOut) refuse()
  // The call must belong to the latest turn and not have started. With turns A and B recorded, a
  // call from A is still borne out but no longer active. A call with no entry in toolCalls counts
  // as not started.
  const isActive =
    !record.stopIntent &&
    !record.terminal &&
    !kernel.stopped &&
    !kernel.terminal &&
    kernel.turns.at(-1)?.id === localTurnId &&
    record.goal.revision === source.goalRevision &&
    !kernel.toolCalls[toolCallId]?.started
  // Without active, a source can still be verified after its call has started or the run has
  // ended; the proof above is demanded either way.
  if (active && !isActive) refuse()
}

export function assertOrigin(
  state: DerivedRunState,
  value: unknown,
  { active = false }: { readonly active?: boolean } = {},
): NativeReadReceipt {
  // The source is cleaned first, so the runDigest and receipt passed on already agree with the
  // source's own id.
  const source = cleanSource(value)
  const receipt = receiptOf(source)
  assertCallOrigin(state, receipt.source, source.runDigest, active)
  return receipt
}

export function describe(source: ToolMediaSource) {
  const { node, capture } = receiptOf(source)
  const { userInteractionRevision } = capture
  // Spreading false adds nothing, so the key is absent when the revision is null; a revision of 0
  // is kept because the test is against null.
  return {
    label: node.title,
    nodeId: node.nodeId,
    ...(userInteractionRevision !== null && { userInteractionRevision }),
  }
}

/** What the model is told. The same source always gives the same outcome. */
export function outcome(value: unknown): HarnessToolOutcome {
  const source = cleanSource(value)
  const { node, receiptRef } = receiptOf(source)
  const { kind, nodeRef, title, nodeId } = node
  // Each value is fixed or taken from the stored source, with no clock or run state involved. The
  // content names the node by nodeRef only; the nodeId travels apart from it in nodeBinding, and
  // the medium itself is passed by its source id.
  return {
    status: 'completed',
    effects: 'none',
    receiptRef,
    content: canonicalJson({ kind, mediaPrepared: true, mediaRead: false, nodeRef, title }),
    mediaSourceIds: [source.sourceId],
    nodeBinding: { nodeRef, nodeIdentity: nodeId },
  }
}
