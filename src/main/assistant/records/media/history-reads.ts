/*
 * Builds and checks the record of a medium that a tool call fetched from an earlier message.
 * makeSource puts the tool call and the historical source into a receipt, stores that receipt as
 * canonical JSON inside the media source, and passes the result through cleanSource, so writing
 * and reading obey the same checks. Only the receipt holds the full call and history; the outer
 * fields repeat part of it and must agree with it. assertOrigin adds the checks that need run
 * state, and outcome derives the tool's answer from the source alone.
 */
import type { ToolSource } from '#shared/assistant/formats/tool-source.ts'
import { publicText } from '#shared/assistant/formats/public-data.ts'
import { canonicalJson, digest, snapshotExact } from '#shared/kit/canonical-json.ts'
import { isPlainObject, matches } from '#shared/kit/records.ts'
import { harnessRegistryPolicy } from '../registry/revisions.ts'
import type { DerivedRunState } from '../runs/types.ts'
import type { HarnessToolOutcome } from '../tools/types.ts'
import { offered, reference } from './history-references.ts'
import { cleanSource as cleanHistory, same } from './history-sources.ts'
import { assertCallOrigin, assertToolSource, publicTitle, TOOL_SOURCE_KEYS } from './native-read.ts'
import type { HistoricalMediaSource, ToolMediaSource } from './types.ts'

// The model asked for a medium of an earlier message. The receipt says for which, and where its bytes were kept.

export const SCHEMA = 'main-history-tool-media-source-v1'
export const READ_SCHEMA = 'main-history-tool-media-read-v1'
/**
 * The receipt travels as a string inside a source record that media-sources.ts limits to 8,192
 * bytes, and there each quote mark of the receipt costs one more byte for its backslash.
 */
const MAX_RECEIPT_BYTES = 7_500
const MAX_LABEL = 120

export interface HistoryReadReceipt {
  readonly schema: typeof READ_SCHEMA
  readonly source: ToolSource
  readonly history: HistoricalMediaSource
  readonly label: string
  readonly receiptRef: string
}

function fail(): never {
  throw new Error('HARNESS_HISTORY_TOOL_SOURCE_UNCONFIRMED')
}

/** Whether a tool call asks for an attachment. */
export const valid = (args: unknown): boolean =>
  isPlainObject(args) &&
  Object.keys(args).length === 2 &&
  args.kind === 'attachment' &&
  matches(args.reference, /^history-media-[a-f0-9]{64}$/)

export function cleanReceipt(value: unknown): HistoryReadReceipt {
  const receipt = snapshotExact(value, [
    'schema',
    'source',
    'history',
    'label',
    'receiptRef',
  ]) as unknown as HistoryReadReceipt
  // receiptRef is taken out because the digest covers the other four fields. label goes back in
  // beside them, so a change to schema, source, history or label calls for another reference.
  const { receiptRef, label, ...facts } = receipt
  const source = assertToolSource(facts.source)
  const history = cleanHistory(facts.history)
  // The reference in the call's arguments is computed again from the history's run digest and
  // origin. This ties the call to one attachment; a receipt that joins a valid call to some other
  // valid history fails here.
  const isRead =
    facts.schema === READ_SCHEMA &&
    source.toolName === 'canvas_read_graph' &&
    valid(source.arguments) &&
    harnessRegistryPolicy(source.registryRevision).onDemandHistoricalMedia === true &&
    source.goalRevision === history.goalRevision &&
    source.arguments.reference === reference(history.runDigest, history.origin) &&
    typeof label === 'string' &&
    label.length <= MAX_LABEL &&
    publicText(label, MAX_LABEL) === label &&
    receiptRef === `history-read-${digest(READ_SCHEMA, { ...facts, label })}`
  return isRead ? receipt : fail()
}

export const receiptOf = ({ readReceiptJson }: ToolMediaSource): HistoryReadReceipt =>
  cleanReceipt(JSON.parse(readReceiptJson))

/**
 * body has just the fields that cleanReceipt hashes again, so a field added to one must be added
 * to the other. The run digest and goal revision come from history, and the source id keeps the
 * first 56 characters of its digest.
 */
export function makeSource(source: ToolSource, history: HistoricalMediaSource, title: string): ToolMediaSource {
  const body = { schema: READ_SCHEMA, source, history, label: publicTitle(title) }
  const receipt = cleanReceipt({ ...body, receiptRef: `history-read-${digest(READ_SCHEMA, body)}` })
  const { localTurnId, toolCallId, sourceDigest } = source
  const readReceiptRef = receipt.receiptRef
  const origin = { kind: 'tool', localTurnId, toolCallId, sourceDigest, readReceiptRef } as const
  const { runDigest, goalRevision, type, mimeType, sha256, sizeBytes } = history
  return cleanSource({
    schema: SCHEMA,
    sourceId: `media-source-${digest(SCHEMA, { runDigest, origin }).slice(0, 56)}`,
    runDigest,
    goalRevision,
    origin,
    type,
    mimeType,
    sha256,
    sizeBytes,
    readReceiptJson: canonicalJson(receipt),
  })
}

export function cleanSource(value: unknown): ToolMediaSource {
  const source = snapshotExact(value, TOOL_SOURCE_KEYS) as unknown as ToolMediaSource
  const { readReceiptJson, runDigest, origin, type, mimeType, sha256, sizeBytes } = source
  // The size is measured in bytes and before parsing, so an oversized text never reaches
  // JSON.parse.
  const isText = typeof readReceiptJson === 'string' && Buffer.byteLength(readReceiptJson) <= MAX_RECEIPT_BYTES
  const receipt = isText ? receiptOf(source) : fail()
  const { history } = receipt
  const { localTurnId, toolCallId, sourceDigest, goalRevision } = receipt.source
  const expected = { kind: 'tool', localTurnId, toolCallId, sourceDigest, readReceiptRef: receipt.receiptRef }
  // Every outer field is compared with the receipt or computed again from it. Comparing the text
  // with canonicalJson(receipt) also refuses a receipt that has the right values but other spacing
  // or key order.
  const isConsistent =
    source.schema === SCHEMA &&
    runDigest === history.runDigest &&
    same(origin, expected) &&
    source.sourceId === `media-source-${digest(SCHEMA, { runDigest, origin }).slice(0, 56)}` &&
    source.goalRevision === goalRevision &&
    readReceiptJson === canonicalJson(receipt) &&
    same(
      { type, mimeType, sha256, sizeBytes },
      { type: history.type, mimeType: history.mimeType, sha256: history.sha256, sizeBytes: history.sizeBytes },
    )
  return isConsistent ? source : fail()
}

export function assertOrigin(
  state: DerivedRunState,
  value: unknown,
  { active = false }: { readonly active?: boolean } = {},
): HistoryReadReceipt {
  const source = cleanSource(value)
  const receipt = receiptOf(source)
  const { localTurnId, arguments: args } = receipt.source
  assertCallOrigin(state, receipt.source, source.runDigest, active, fail)
  const turn = state.modelTurns?.turns.find(({ request }) => request.localTurnId === localTurnId)
  // A well-formed reference is not enough. It must stand in a catalog among the messages of the
  // very turn that made the call, so one that was shown in another turn only is refused.
  return offered(turn!.request.input.input.messages, args.reference as string) ? receipt : fail()
}

/**
 * The answer depends on nothing but the source. media-uploads.ts compares the journaled result
 * with a fresh one from here, so changing a field or value would make results already journaled
 * fail that comparison.
 */
export function outcome(value: unknown): HarnessToolOutcome {
  const source = cleanSource(value)
  const { receiptRef, label: title, source: call } = receiptOf(source)
  const { reference: asked } = call.arguments
  return {
    status: 'completed',
    effects: 'none',
    receiptRef,
    content: canonicalJson({
      kind: source.type,
      mediaPrepared: true,
      mediaRead: false,
      reference: asked as string,
      title,
    }),
    mediaSourceIds: [source.sourceId],
  }
}
